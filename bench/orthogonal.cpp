// Q formed, and applied to a matrix of the reflectors' shape or to few columns: ormqr-1, ormqr-10.

#include <algorithm>

#include "experiment.h"
#include "qlapack.h"
#include "support/blas.h"

namespace qlapack::bench {
namespace {

/// The reflectors of a Q R or L Q factorization. The longer side of a shape is theirs.
template <class T, bool isRow>
class WithReflectors : public Experiment {
 public:
  // Factors a random matrix once, so that the measured routines get genuine reflectors. A shape of
  // 20000x200 gives length_ 20000 and count_ 200; m_ by n_ is then 20000 by 200 for columns and
  // 200 by 20000 for rows. m_ also serves as the leading dimension.
  explicit WithReflectors(const Shape& size)
      : length_(std::max(size.rows, size.columns)),
        count_(std::min(size.rows, size.columns)),
        m_(isRow ? count_ : length_),
        n_(isRow ? length_ : count_),
        reflectors_(RandomNumbers<T>(std::int64_t{m_} * n_)),
        tau_(count_) {
    Run([&](T* work, int size, int* info) {
      const auto factor = isRow ? PerPrecision<T>(sgelqf_, dgelqf_, cgelqf_, zgelqf_)
                                : PerPrecision<T>(sgeqrf_, dgeqrf_, cgeqrf_, zgeqrf_);
      factor(&m_, &n_, reflectors_.data(), &m_, tau_.data(), work, &size, info);
    });
  }

 protected:
  /// Calls a routine with the workspace that it asks for, which is kept for the next call.
  template <class Routine>
  void Run(Routine routine) const {
    // An empty work_ means that no size is known yet. By LAPACK's convention a length of -1 asks
    // only for the best size, which comes back in the first element as a T, hence std::real for
    // the complex precisions.
    int info = 0;
    if (work_.empty()) {
      T wanted = 0;
      routine(&wanted, -1, &info);
      work_.resize(static_cast<int>(std::real(wanted)));
    }
    routine(work_.data(), static_cast<int>(work_.size()), &info);
  }
  // The constructor above leaves the workspace of the factorization behind, whose length need not
  // suit another routine. Derived constructors call this so that their next Run asks again; their
  // first Call thus includes the query.
  void ForgetWorkspace() { work_.clear(); }

  // Members are initialized in this order: m_ and n_ read the two before them, and reflectors_ is
  // sized by m_ and n_.
  const int length_, count_, m_, n_;
  std::vector<T> reflectors_, tau_;

 private:
  // Mutable because Run is const, which lets a const Residual apply Q too.
  mutable std::vector<T> work_;
};

/// Q is judged by Q^H Q x = x, or Q Q^H x = x.
template <class T, bool isRow>
class Org : public WithReflectors<T, isRow> {
 public:
  explicit Org(const Shape& size) : WithReflectors<T, isRow>(size) { this->ForgetWorkspace(); }

  // Forming Q overwrites the reflectors in place, so each call needs a fresh copy of them.
  void Prepare() override { q_ = this->reflectors_; }
  void Call() override {
    this->Run([&](T* work, int size, int* info) {
      const auto form = isRow ? PerPrecision<T>(sorglq_, dorglq_, cunglq_, zunglq_)
                              : PerPrecision<T>(sorgqr_, dorgqr_, cungqr_, zungqr_);
      form(&this->m_, &this->n_, &this->count_, q_.data(), &this->m_, this->tau_.data(), work,
           &size, info);
    });
  }
  // Only the product in this order is the identity, as Q has count_ orthonormal columns, or rows.
  // The first Gemv takes x from count_ to length_ entries; the second takes it back and subtracts
  // it from x, so x ends up as the error.
  double Residual() const override {
    const int m = this->m_, n = this->n_;
    const Op first = isRow ? kAdjoint<T> : Op::None, second = isRow ? Op::None : kAdjoint<T>;
    std::vector<T> x = RandomNumbers<T>(this->count_), product(this->length_);
    blas::Gemv(first, m, n, T(1), q_.data(), m, x.data(), 1, T(0), product.data(), 1);
    blas::Gemv(second, m, n, T(-1), q_.data(), m, product.data(), 1, T(1), x.data(), 1);
    return LargestOf(x) / std::numeric_limits<Real<T>>::epsilon();
  }
  double GigaFlops() const override {
    const double length = this->length_, count = this->count_;
    // Multiplications paired with additions: a square Q of order n gives 2/3 n^3. The variables
    // are double since an int would truncate count / 3 and overflow at 5000^3.
    return GigaFlopsOf<T>((length - count / 3) * count * count);
  }

 private:
  std::vector<T> q_;
};

/// Q^H C is judged by Q Q^H C = C. C has so many columns; none stands for as many as reflectors.
template <class T, bool isRow, int columns>
class Orm : public WithReflectors<T, isRow> {
 public:
  // Q is applied from the left and has order length_, so C has length_ rows whatever its number of
  // columns.
  explicit Orm(const Shape& size)
      : WithReflectors<T, isRow>(size),
        columns_(columns == 0 ? this->count_ : columns),
        c_(RandomNumbers<T>(std::int64_t{this->length_} * columns_)),
        product_(c_) {
    this->ForgetWorkspace();
  }

  void Prepare() override { product_ = c_; }
  void Call() override { Apply(fortran::Letter(kAdjoint<T>), product_); }
  // Undoes the last Call by applying Q to a copy of its result, so product_ stays as it is and c_
  // can be subtracted.
  double Residual() const override {
    std::vector<T> back = product_;
    Apply("N", back);
    for (std::size_t i = 0; i < back.size(); ++i) back[i] -= c_[i];
    return LargestOf(back) / std::numeric_limits<Real<T>>::epsilon();
  }
  double GigaFlops() const override {
    const double length = this->length_, count = this->count_;
    // Reflector i has about length - i entries, each used twice per column of C. For 1000x3 and
    // one column that makes (2000 - 3) * 3 = 5991.
    return GigaFlopsOf<T>((2 * length - count) * count * columns_);
  }

 private:
  void Apply(const char* trans, std::vector<T>& c) const {
    this->Run([&](T* work, int size, int* info) {
      const auto apply = isRow ? PerPrecision<T>(sormlq_, dormlq_, cunmlq_, zunmlq_)
                               : PerPrecision<T>(sormqr_, dormqr_, cunmqr_, zunmqr_);
      // The two leading dimensions differ in the row case: m_ belongs to the reflectors and is
      // count_ there, while C has length_ rows.
      apply("L", trans, &this->length_, &columns_, &this->count_, this->reflectors_.data(),
            &this->m_, this->tau_.data(), c.data(), &this->length_, work, &size, info);
    });
  }

  // Must stay ahead of c_, whose size is computed from it.
  const int columns_;
  std::vector<T> c_, product_;
};

// clang-format off
template <class T> using Orgqr = Org<T, false>;
template <class T> using Orglq = Org<T, true>;
template <class T> using Ormqr = Orm<T, false, 0>;
template <class T> using Ormqr1 = Orm<T, false, 1>;
template <class T> using Ormqr10 = Orm<T, false, 10>;
template <class T> using Ormlq = Orm<T, true, 0>;
template <class T> using Ormlq1 = Orm<T, true, 1>;
template <class T> using Ormlq10 = Orm<T, true, 10>;
// clang-format on

const Register<Orgqr> orgqr("orgqr", {500, 2000, 5000, {20000, 200}});
// The constructor sorts the two sides, so 200x20000 gives the same length_ and count_ as
// 20000x200; the order here is that of the matrix an LQ factorization takes.
const Register<Orglq> orglq("orglq", {500, 2000, 5000, {200, 20000}});
const Register<Ormqr> ormqr("ormqr", {500, 2000, 5000, {20000, 200}});
const Register<Ormqr1> ormqr1("ormqr-1", {{1000, 3}, {20000, 200}});
const Register<Ormqr10> ormqr10("ormqr-10", {{1000, 3}, {20000, 200}});
const Register<Ormlq> ormlq("ormlq", {500, 2000, 5000, {200, 20000}});
const Register<Ormlq1> ormlq1("ormlq-1", {{3, 1000}, {200, 20000}});
const Register<Ormlq10> ormlq10("ormlq-10", {{3, 1000}, {200, 20000}});

}  // namespace
}  // namespace qlapack::bench
