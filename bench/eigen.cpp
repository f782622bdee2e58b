#include "experiment.h"
#include "frame/blas.h"

namespace qlapack {
namespace fortran {

template <class T>
using SyevdCall = void(const char*, const char*, const int*, Real<T>*, const int*, Real<T>*,
                       Real<T>*, const int*, int*, const int*, int*, Length, Length);
template <class T>
using HeevdCall = void(const char*, const char*, const int*, T*, const int*, Real<T>*, T*,
                       const int*, Real<T>*, const int*, int*, const int*, int*, Length, Length);
template <class T>
using SyevCall = void(const char*, const char*, const int*, Real<T>*, const int*, Real<T>*,
                      Real<T>*, const int*, int*, Length, Length);
template <class T>
using HeevCall = void(const char*, const char*, const int*, T*, const int*, Real<T>*, T*,
                      const int*, Real<T>*, int*, Length, Length);

QLAPACK_FORTRAN(syevd, SyevdCall, ssyevd, dsyevd, ssyevd, dsyevd)
QLAPACK_FORTRAN(syev, SyevCall, ssyev, dsyev, ssyev, dsyev)
HeevdCall<std::complex<float>> cheevd asm("cheevd_");
HeevdCall<std::complex<double>> zheevd asm("zheevd_");
HeevCall<std::complex<float>> cheev asm("cheev_");
HeevCall<std::complex<double>> zheev asm("zheev_");

template <class T>
inline constexpr HeevdCall<T>* heevd = PerPrecision<T>(nullptr, nullptr, &cheevd, &zheevd);
template <class T>
inline constexpr HeevCall<T>* heev = PerPrecision<T>(nullptr, nullptr, &cheev, &zheev);

}  // namespace fortran

namespace bench {
namespace {

/// The eigenvalues of a random Hermitian matrix, and its vectors if `job` is 'V'.
template <class T, bool ByDivideAndConquer, char Job>
class Eigen : public Experiment {
 public:
  explicit Eigen(int n) : n_(n), a_(RandomNumbers<T>(std::int64_t{n} * n)), values_(n) {
    for (std::int64_t j = 0; j < n; ++j) {
      a_[j + j * n] = std::real(a_[j + j * n]);
      for (std::int64_t i = 0; i < j; ++i) a_[i + j * n] = Conj(a_[j + i * n]);
    }
    T work = 0;
    Real<T> rwork = 0;
    int iwork = 0;
    Solve(&work, -1, &rwork, -1, &iwork, -1);
    work_.resize(static_cast<std::size_t>(std::real(work)));
    rwork_.resize(std::max(static_cast<std::size_t>(rwork), std::size_t{3} * n));
    iwork_.resize(std::max(iwork, 1));
  }

  void Prepare() override { vectors_ = a_; }
  void Call() override {
    Solve(work_.data(), work_.size(), rwork_.data(), rwork_.size(), iwork_.data(), iwork_.size());
  }
  double GigaFlops() const override {
    return GigaFlopsOf<T>((Job == 'V' ? 7 : 2) / 3.0 * n_ * n_ * n_);
  }

  /// How far A V x is from V (lambda x), and V x from the length of x. Of values alone, how far
  /// their squares' sum is from that of A.
  double Residual() const override {
    const double rounding = std::numeric_limits<Real<T>>::epsilon();
    const double norm = LargestOf(values_);
    if (Job == 'N') {
      const double squares = SumOfSquares(a_);
      return std::abs(SumOfSquares(values_) - squares) / squares / rounding;
    }
    const std::vector<T> x = RandomNumbers<T>(n_);
    std::vector<T> scaled(n_), vx(n_), difference(n_);
    for (int i = 0; i < n_; ++i) scaled[i] = values_[i] * x[i];
    const auto multiply = [&](const std::vector<T>& matrix, const std::vector<T>& vector, T beta,
                              std::vector<T>& result) {
      blas::Gemv(Op::None, n_, n_, T(1), matrix.data(), n_, vector.data(), 1, beta, result.data(),
                 1);
    };
    multiply(vectors_, x, T(0), vx);
    multiply(vectors_, scaled, T(0), difference);
    for (T& element : difference) element = -element;
    multiply(a_, vx, T(1), difference);
    const double length = std::sqrt(SumOfSquares(x));
    return std::max(std::sqrt(SumOfSquares(difference)) / norm,
                    std::abs(std::sqrt(SumOfSquares(vx)) - length)) /
           length / rounding;
  }

 private:
  void Solve(T* work, int lwork, Real<T>* rwork, int lrwork, int* iwork, int liwork) {
    const char job = Job;
    int info = 0;
    T* const a = vectors_.data();
    Real<T>* const w = values_.data();
    if constexpr (ByDivideAndConquer && kIsComplex<T>) {
      fortran::heevd<T>(&job, "L", &n_, a, &n_, w, work, &lwork, rwork, &lrwork, iwork, &liwork,
                        &info, 1, 1);
    } else if constexpr (ByDivideAndConquer) {
      fortran::syevd<T>(&job, "L", &n_, a, &n_, w, work, &lwork, iwork, &liwork, &info, 1, 1);
    } else if constexpr (kIsComplex<T>) {
      fortran::heev<T>(&job, "L", &n_, a, &n_, w, work, &lwork, rwork, &info, 1, 1);
    } else {
      fortran::syev<T>(&job, "L", &n_, a, &n_, w, work, &lwork, &info, 1, 1);
    }
  }

  template <class X>
  static double SumOfSquares(const std::vector<X>& numbers) {
    double sum = 0;
    for (const X& x : numbers) sum += std::norm(std::complex<double>(x));
    return sum;
  }

  int n_;
  std::vector<T> a_, vectors_ = std::vector<T>(1), work_;
  std::vector<Real<T>> values_, rwork_;
  std::vector<int> iwork_;
};

template <class T>
using Syev = Eigen<T, false, 'V'>;
template <class T>
using Syevd = Eigen<T, true, 'V'>;
template <class T>
using SyevdValues = Eigen<T, true, 'N'>;

const Register<Syev> syev("syev", {500, 2000});
const Register<Syevd> syevd("syevd", {500, 2000, 5000});
const Register<SyevdValues> syevdValues("syevd-n", {500, 2000, 5000});

}  // namespace
}  // namespace bench
}  // namespace qlapack
