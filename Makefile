# Each command first installs what is missing, and builds.
#
# make demo      solve something, beside the reference LAPACK
# make bench     measure every routine: make bench ARGS="--threads 1,8 --sizes 2000 getrf gesv"
# make tune      find the best settings for this machine: make tune ARGS="getri --sizes 500,2000"
# make timeline  show what each thread does in a call: make timeline ARGS="dgetrf 5000"
# make test      run the tests, also as AArch64 code
# make sanitize  the tests under the address, undefined-behaviour and thread sanitizers
# make install   build and install the libraries and headers (PREFIX=/usr/local)

PREFIX ?= /usr/local
JOBS := $(shell nproc)
TARGETS := native $(if $(filter aarch64,$(shell uname -m)),,aarch64)

.PHONY: demo bench tune timeline test sanitize install clean

demo: build-native
	@build/native/bin/qlapack-bench --demo

bench: build-native
	@build/native/bin/qlapack-bench $(ARGS)

tune: build-native
	@build/native/bin/qlapack-tune $(ARGS)

timeline: setup-native
	@cmake --preset native >/dev/null
	@cmake --build --preset native --target qlapack-timeline >/dev/null
	@build/native/bin/qlapack-timeline $(ARGS)

test: $(TARGETS:%=test-%)
sanitize: test-asan test-tsan

test-%: build-%
	ctest --preset $* -j $(JOBS)

build-%: setup-%
	cmake --preset $* >/dev/null
	cmake --build --preset $*

setup-aarch64:
	@tools/setup.sh cross
setup-%:
	@tools/setup.sh native

install: setup-native
	cmake --preset native >/dev/null
	cmake --build --preset native --target qlapack
	cmake --install build/native --prefix $(PREFIX)

clean:
	rm -rf build
