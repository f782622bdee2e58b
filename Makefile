# make test      install what is missing, build, and run the tests (also as AArch64 code)
# make sanitize  the tests under the address, undefined-behaviour and thread sanitizers
# make install   build and install the libraries and headers (PREFIX=/usr/local)

PREFIX ?= /usr/local
JOBS := $(shell nproc)
TARGETS := native $(if $(filter aarch64,$(shell uname -m)),,aarch64)

.PHONY: test sanitize install setup-native setup-aarch64 clean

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

install: build-native
	cmake --install build/native --prefix $(PREFIX)

clean:
	rm -rf build
