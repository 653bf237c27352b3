const CARDS = ['a', 'b', 'c', 'd', 'e', 'f'];

/** Stands for a page whose code is on its way. */
export function LazyPageSkeleton({ label = '正在打开页面' }: { readonly label?: string }) {
  return (
    <section className="side-page" aria-busy="true" aria-label={label}>
      <header className="head">
        <h1>{label}</h1>
        <span className="faint">正在打开…</span>
      </header>
      <div className="sheet side-page-sheet page-skeleton" aria-hidden="true">
        <i className="skeleton" style={{ width: '30%', height: 20 }} />
        <i className="skeleton" style={{ width: '50%' }} />
        <div className="page-skeleton-cards">
          {CARDS.map((card) => (
            <div className="card card-pad" key={card}>
              <i className="skeleton" style={{ width: '60%' }} />
              <i className="skeleton" />
              <i className="skeleton" style={{ width: '80%' }} />
            </div>
          ))}
        </div>
      </div>
    </section>
  );
}
