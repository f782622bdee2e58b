// A call to be measured, with its data. Every family of routines has a file of its own here with
// its experiments, each registered under the routine's name:
//
//   template <class T>
//   class Getrf : public Experiment { ... };
//   const Register<Getrf> getrf("getrf", {500, 2000, {20000, 200}});
//
// It is made from an int if the routine knows square matrices only, else from a Shape.
#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <type_traits>
#include <vector>

#include "frame/element.h"
#include "shape.h"

namespace qlapack::bench {

class Experiment {
 public:
  virtual ~Experiment() = default;

  /// Restores the data that the last call overwrote; not timed.
  virtual void Prepare() = 0;
  /// The measured call.
  virtual void Call() = 0;
  /// How wrong the last call's result is, in units of rounding: a good one gives some tens at most.
  virtual double Residual() const = 0;
  /// Billions of real operations of a call, by the usual count.
  virtual double GigaFlops() const = 0;
};

/// The experiments of one routine.
struct Routine {
  std::vector<Shape> sizes;  ///< the sizes that `make bench` measures
  bool isForSquaresOnly;
  std::map<char, std::function<std::unique_ptr<Experiment>(const Shape& size)>> byPrecision;
};

/// All registered routines by name, without the precision letter.
inline std::map<std::string, Routine>& Routines() {
  static std::map<std::string, Routine> routines;
  return routines;
}

template <template <class> class OfType>
struct Register {
  Register(const std::string& name, std::vector<Shape> sizes) {
    Routines()[name] = {std::move(sizes),
                        !kTakesShape<double>,
                        {{'s', Make<float>},
                         {'d', Make<double>},
                         {'c', Make<std::complex<float>>},
                         {'z', Make<std::complex<double>>}}};
  }

 private:
  template <class T>
  static constexpr bool kTakesShape = std::is_constructible_v<OfType<T>, Shape>;

  template <class T>
  static std::unique_ptr<Experiment> Make(const Shape& size) {
    if constexpr (kTakesShape<T>) {
      return std::make_unique<OfType<T>>(size);
    } else {
      return std::make_unique<OfType<T>>(size.rows);
    }
  }
};

/// `count` numbers between -1 and 1, the same on every run.
template <class T>
std::vector<T> RandomNumbers(std::int64_t count) {
  std::mt19937 generator(1);
  std::uniform_real_distribution<Real<T>> number(-1, 1);
  std::vector<T> numbers(count);
  for (T& x : numbers) {
    x = number(generator);
    if constexpr (kIsComplex<T>) x.imag(number(generator));
  }
  return numbers;
}

/// A random Hermitian matrix.
template <class T>
std::vector<T> RandomHermitian(int n) {
  std::vector<T> a = RandomNumbers<T>(std::int64_t{n} * n);
  for (std::int64_t j = 0; j < n; ++j) {
    a[j + j * n] = std::real(a[j + j * n]);
    for (std::int64_t i = 0; i < j; ++i) a[i + j * n] = Conj(a[j + i * n]);
  }
  return a;
}

/// The real operations in `multiplyAdds` pairs of a product and a sum of elements.
template <class T>
double GigaFlopsOf(double multiplyAdds) {
  return 1e-9 * multiplyAdds * (kIsComplex<T> ? 8 : 2);
}

template <class T>
double LargestOf(const std::vector<T>& numbers) {
  double largest = 0;
  for (const T& x : numbers) largest = std::max(largest, static_cast<double>(std::abs(x)));
  return largest;
}

}  // namespace qlapack::bench
