import { useEffect, useState } from 'react';
import { Spinner } from '../../kit/Icon';
import { prepareHtmlPage } from './htmlAssets';
import style from './preview.module.css';

interface HtmlSource {
  readonly projectId: string;
  readonly path: string;
  readonly html: string;
}

/** The page with its styles and pictures; empty while it is being prepared. */
function usePreparedPage({ projectId, path, html }: HtmlSource): string {
  const [page, setPage] = useState('');
  useEffect(() => {
    let isWanted = true;
    setPage('');
    void prepareHtmlPage(html, projectId, path).then((prepared) => isWanted && setPage(prepared));
    return () => {
      isWanted = false;
    };
  }, [projectId, path, html]);
  return page;
}

/** A page of the project. Its scripts run, but they reach nothing of the workbench. */
export function HtmlPreview(source: HtmlSource) {
  const page = usePreparedPage(source);
  return (
    <div className={style.page}>
      {page ? (
        <iframe
          title={`${source.path} HTML 预览`}
          srcDoc={page}
          sandbox="allow-forms allow-modals allow-popups allow-scripts"
        />
      ) : (
        <p className={style.cover} role="status">
          <Spinner />
          正在准备 HTML 预览…
        </p>
      )}
    </div>
  );
}
