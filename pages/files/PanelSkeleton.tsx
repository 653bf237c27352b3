import style from './PanelSkeleton.module.css';

const LINES = [0, 1, 2, 3, 4, 5];

/** The shape of a document, until it stands. */
export function PanelSkeleton({ label }: { readonly label: string }) {
  return (
    <div className={style.page} role="status" aria-busy="true" aria-label={label}>
      <div aria-hidden="true">
        <i className="skeleton" />
        {LINES.map((line) => (
          <i key={line} className="skeleton" />
        ))}
      </div>
    </div>
  );
}
