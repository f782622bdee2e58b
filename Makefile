# Each command first installs what is missing, and builds what it runs.
#
# make demo      solve something, beside the reference LAPACK
# make bench     measure every routine: make bench ARGS="--threads 1,8 --sizes 2000 getrf gesv"
# make tune      find the best settings for this machine: make tune ARGS="getri --sizes 500,2000"
# make timeline  show what each thread does in a call: make timeline ARGS="dgetrf 5000"
# make test      run the tests, also as AArch64 code; test-aarch64-sve is for processors with SVE
#                CI sets CXXFLAGS=-Werror: compiler warnings are errors there, and nowhere else
# make sanitize  the tests under the address, undefined-behaviour and thread sanitizers
# make install   build and install the libraries and headers: make install PREFIX=/usr/local
#                for another processor: make install MARCH=armv8.2-a

export PREFIX ?= /usr/local
MARCH ?= native
TARGETS := native $(if $(filter aarch64,$(shell uname -m)),,aarch64)

# What root builds belongs to the owner of the folder, who could build no more otherwise.
owned = trap '[ "$$(id -u)" -ne 0 ] || chown -fR --reference=. build' EXIT INT;

# $(call build,TARGET)
build = $(owned) cmake --preset native -DQLAPACK_ARCH=$(MARCH) >/dev/null && \
        cmake --build --preset native --target $(1)

.PHONY: demo bench tune timeline test sanitize install clean
.NOTPARALLEL:  # two installations of packages would collide, and the builds use all cores

demo: setup-native
	@$(call build,qlapack-bench)
	@build/native/bin/qlapack-bench --demo

bench tune timeline: setup-native
	@$(call build,qlapack-$@)
	@build/native/bin/qlapack-$@ $(ARGS)

test: $(TARGETS:%=setup-%) $(TARGETS:%=test-%)  # all packages first, as they may need a password
sanitize: test-asan test-tsan

test-%: setup-%
	@$(owned) cmake --preset $* >/dev/null && cmake --build --preset $*
	@$(owned) ctest --preset $* -j $$(nproc)

install: setup-build
	@$(call build,qlapack) && cmake --install build/native --prefix "$$PREFIX"

setup-aarch64 setup-aarch64-sve:
	@tools/setup.sh cross
setup-build:
	@tools/setup.sh build
setup-%:
	@tools/setup.sh native

clean:
	rm -rf build
