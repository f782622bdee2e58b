/*
 * Runs Steqr on made-up tridiagonal matrices in several precisions and checks its eigenvalues,
 * eigenvectors and INFO. Kinds supplies recipes for the matrices, Solve runs Steqr on copies and
 * gathers what it wrote in a Result, and Error measures that against the untouched input. Further
 * tests compare runs bit for bit across thread settings, let allocations fail, and pass bad
 * arguments. Because Solve works on copies, one matrix can serve many runs.
 */
#include "lapack/eigen/steqr.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <set>
#include <string>
#include <vector>

#include "frame/lapack.h"
#include "support/matrices.h"
#include "support/reports.h"
#include "support/settings.h"

namespace qlapack {
namespace {

template <class R>
struct Tridiagonal {
  // With n entries in e, a single loop can fill d and e together. The minimum of 1 keeps its data
  // pointer from being null for n = 0.
  explicit Tridiagonal(int n) : d(n), e(std::max(n, 1)) {}
  int Order() const { return static_cast<int>(d.size()); }
  std::vector<R> d;
  std::vector<R> e;  // one more than there are
};

template <class R>
struct Kind {
  const char* name;
  std::function<Tridiagonal<R>(int n)> make;
};

template <class R>
Tridiagonal<R> Random(int n) {
  // The entries depend on i alone, so the same n gives the same matrix on each call and a failure
  // can be repeated.
  Tridiagonal<R> t(n);
  for (int i = 0; i < n; ++i) {
    t.d[i] = std::sin(R(7 * i + 1));
    t.e[i] = std::cos(R(5 * i + 2));
  }
  return t;
}

template <class R>
Tridiagonal<R> Scaled(Tridiagonal<R> t, std::function<R(int)> factor) {
  for (int i = 0; i < t.Order(); ++i) {
    t.d[i] *= factor(i);
    t.e[i] *= factor(i);
  }
  return t;
}

template <class R>
std::vector<Kind<R>> Kinds() {
  // The square of huge overflows and that of 1 / huge falls below the normal range, so an
  // iteration that squares entries must scale these matrices first.
  const R huge = std::sqrt(std::numeric_limits<R>::max()) * 1000;
  const auto graded = [](int n, int direction) {
    // For n = 3, direction 1 gives the factors 1, 1e-2 and 1e-4, and direction -1 gives them in
    // reverse. R(-6) makes the division by n a floating-point one.
    return Scaled<R>(Random<R>(n), [=](int i) {
      return std::pow(R(10), R(-6) * (direction > 0 ? i : n - 1 - i) / n);
    });
  };
  // These lambdas run after Kinds has returned, so they hold graded and huge by value.
  return {{"random", Random<R>},
          {"graded down, for the QL iteration", [=](int n) { return graded(n, -1); }},
          {"graded up, for the QR iteration", [=](int n) { return graded(n, 1); }},
          {"diagonal",
           [](int n) {
             Tridiagonal<R> t = Random<R>(n);
             std::fill(t.e.begin(), t.e.end(), R(0));
             return t;
           }},
          {"clustered",
           [](int n) {
             Tridiagonal<R> t(n);
             // Rows 3 and 4, 10 and 11 and so on form pairs with eigenvalues near 0.5 and 1.5. The
             // other eigenvalues crowd around 1.
             for (int i = 0; i < n; ++i) t.d[i] = 1, t.e[i] = i % 7 == 3 ? R(0.5) : R(1e-5);
             return t;
           }},
          {"in blocks",
           [](int n) {
             Tridiagonal<R> t = Random<R>(n);
             // The zeros fall at 0, 1, 2, 4, 7, 11, 17 and so on, which splits the matrix into
             // blocks of 1, 1, 1, 2, 3, 4 and 6 rows, and onwards.
             for (int i = 0; i < n; i += 1 + i / 2) t.e[i] = 0;
             return t;
           }},
          {"huge", [=](int n) { return Scaled<R>(Random<R>(n), [=](int) { return huge; }); }},
          {"tiny", [=](int n) { return Scaled<R>(Random<R>(n), [=](int) { return 1 / huge; }); }}};
}

template <class T>
struct Result {
  int info = 99;
  std::vector<Real<T>> values;
  std::vector<Real<T>> e;
  TestMatrix<T> z;
};

template <class T>
Result<T> Solve(const char* compz, const Tridiagonal<Real<T>>& t, TestMatrix<T> z) {
  const int n = t.Order();
  Result<T> result = {99, t.d, t.e, std::move(z)};
  // For n = 1 the formula gives 0. The minimum of 1 keeps the pointer from being null, which Steqr
  // reports as bad argument 7.
  std::vector<Real<T>> work(std::max(1, 2 * n - 2));
  Steqr<T>(compz, &n, result.values.data(), result.e.data(), result.z.data.data(), &result.z.ld,
           work.data(), &result.info);
  return result;
}

template <class T>
Result<T> Solve(const char* compz, const Tridiagonal<Real<T>>& t) {
  const int n = t.Order();
  // The leading dimension n + 1 reveals a mix-up with the order, and a Z that does not start as
  // the identity shows whether "I" sets it up.
  return Solve<T>(compz, t, TestMatrix<T>(n, n, n + 1, T(7)));
}

/// How far A Z is from Z diag(values), and Z^H Z from the identity, in units of rounding.
template <class T>
double Error(const Tridiagonal<Real<T>>& t, const Result<T>& result) {
  const int n = t.Order();
  const TestMatrix<T>& z = result.z;
  Real<T> norm = 0;
  for (int i = 0; i < n; ++i) norm = std::max({norm, std::abs(t.d[i]), std::abs(t.e[i])});
  double error = 0;
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i < n; ++i) {
      // Both terms are divided by the norm before they are multiplied, so the huge and tiny kinds
      // stay in range.
      T residual = (t.d[i] / norm - result.values[j] / norm) * z(i, j);
      if (i > 0) residual += t.e[i - 1] / norm * z(i - 1, j);
      if (i + 1 < n) residual += t.e[i] / norm * z(i + 1, j);
      T product = i == j ? -1 : 0;
      // The sum starts at -1 on the diagonal, so it ends as the distance from the identity.
      for (int k = 0; k < n; ++k) product += Conj(z(k, i)) * z(k, j);
      error = std::max({error, double(std::abs(residual)), double(std::abs(product))});
    }
  }
  return error / std::numeric_limits<Real<T>>::epsilon();
}

template <class T>
class SteqrTest : public testing::Test {};
TYPED_TEST_SUITE(SteqrTest, Precisions);

TYPED_TEST(SteqrTest, FindsEigenvaluesAndEigenvectors) {
  using T = TypeParam;
  using R = Real<T>;
  for (const int n : {1, 2, 3, 26, 130}) {
    for (const Kind<R>& kind : Kinds<R>()) {
      SCOPED_TRACE(testing::Message() << kind.name << ", order " << n);
      const Tridiagonal<R> t = kind.make(n);
      const Result<T> result = Solve<T>("I", t);
      EXPECT_EQ(result.info, 0);
      EXPECT_TRUE(std::is_sorted(result.values.begin(), result.values.end()));
      EXPECT_LT(Error(t, result), 20 + n);

      std::vector<R> expected = t.d, e = t.e, work(2 * n);
      int info = 0;
      // "N" asks for eigenvalues only, so Z is not referenced and may be null. The last 1 is the
      // length of the string.
      fortran::steqr<T>("N", &n, expected.data(), e.data(), nullptr, &n, work.data(), &info, 1);
      EXPECT_LT(Difference(expected, result.values), 20 + n);
      // This comparison is exact: leaving out the vectors must not change a single rounding of the
      // values.
      EXPECT_EQ(Solve<T>("N", t).values, result.values) << "without vectors";
    }
  }
}

TYPED_TEST(SteqrTest, GivesTheSameBitsForAnyNumberOfThreads) {
  using T = TypeParam;
  const Tridiagonal<Real<T>> t = Random<Real<T>>(150);
  const TestMatrix<T> z = RandomMatrix<T>(150, 150, 151);
  const Result<T> expected = Solve<T>("V", t, z);
  ForEachSetting([&] {
    const Result<T> result = Solve<T>("V", t, z);
    EXPECT_EQ(result.values, expected.values);
    EXPECT_TRUE(HasSameBits(result.z, expected.z));
  });
  InsideParallelRegions([&] {
    const probes::Threads scope(3, ThreadPolicyAll);
    EXPECT_TRUE(HasSameBits(Solve<T>("V", t, z).z, expected.z));
  });
}

TYPED_TEST(SteqrTest, MultipliesTheEigenvectorsIntoZ) {
  using T = TypeParam;
  const int n = 60;
  const Tridiagonal<Real<T>> t = Random<Real<T>>(n);
  const TestMatrix<T> z = RandomMatrix<T>(n, n, n);
  const TestMatrix<T> vectors = Solve<T>("I", t).z;
  TestMatrix<T> product(n, n, n);
  for (int j = 0; j < n; ++j) {
    for (int k = 0; k < n; ++k) {
      // The sum relies on product starting at zero.
      for (int i = 0; i < n; ++i) product(i, j) += z(i, k) * vectors(k, j);
    }
  }
  // Eigenvectors are only fixed up to a factor such as their sign. Comparing them works because
  // both runs get the same t and so should apply the same rotations.
  EXPECT_LT(Difference(product.data, Solve<T>("V", t, z).z.data), 10 * n);
}

TYPED_TEST(SteqrTest, NeverCallsAFailureSuccess) {
  using T = TypeParam;
  for (const char* compz : {"N", "V", "I"}) {
    Tridiagonal<Real<T>> t = Random<Real<T>>(30);
    t.d[11] = std::numeric_limits<Real<T>>::quiet_NaN();
    const Result<T> result = Solve<T>(compz, t);
    EXPECT_GT(result.info, 0);
    // INFO counts the off-diagonal entries that have not become zero. Order 30 has 29 of them, so
    // 10 zeros would mean INFO = 19. The spare last entry of e is left out.
    EXPECT_EQ(result.info, 29 - std::count(result.e.begin(), result.e.end() - 1, 0));
  }
}

TYPED_TEST(SteqrTest, SolvesWithoutMemoryToo) {
  using T = TypeParam;
  const Tridiagonal<Real<T>> t = Random<Real<T>>(100);
  const auto message = [](const std::string& arrays) {
    return "STEQR_ORV_THREAD: memory allocation failed for " + arrays +
           ", steqr netlib will be used";
  };
  const probes::Threads scope(4);
  std::set<std::string> messages;
  // Messages left from earlier work would be counted in the first run, so they are dropped here.
  probes::TakeMessages();
  WithEachAllocationFailing([&] {
    const Result<T> result = Solve<T>("I", t);
    EXPECT_EQ(result.info, 0);
    EXPECT_LT(Error(t, result), 120);
    const std::vector<std::string> said = probes::TakeMessages();
    EXPECT_LE(said.size(), 1u);
    messages.insert(said.begin(), said.end());
  });
  // Over all runs both messages must turn up and no other, so each of the two allocation steps has
  // failed at least once.
  EXPECT_EQ(messages,
            (std::set{message("rotations accumulation work arrays"), message("work arrays")}));
}

TYPED_TEST(SteqrTest, ReportsTheFirstBadArgument) {
  using T = TypeParam;
  using R = Real<T>;
  R d[5] = {}, e[5] = {}, work[8];
  T z[25];
  const auto expect = [&](int badArgument, const char* compz, int n, int ldz, R* workspace) {
    ExpectReport<T>("STEQR", badArgument, workspace == nullptr,
                    [&](int* info) { Steqr<T>(compz, &n, d, e, z, &ldz, workspace, info); });
  };
  // The order and the leading dimension are bad here too, yet the first bad argument is the one to
  // be reported.
  expect(1, "x", -1, 0, work);
  expect(2, "N", -1, 1, work);
  expect(6, "V", 5, 4, work);
  expect(6, "N", 5, 0, work);
  expect(7, "N", 0, 1, nullptr);
  // Without vectors Z is not used, so a leading dimension of 1 is enough for order 5.
  const int n = 5, ldz = 1;
  int info = 99;
  Steqr<T>("N", &n, d, e, z, &ldz, work, &info);
  EXPECT_EQ(info, 0);
}

}  // namespace
}  // namespace qlapack
