import { Spinner } from '../../kit/Icon';
import { useReading } from '../../stores/useReading';
import { prepareHtmlPage } from './htmlAssets';
import style from './preview.module.css';

/** A page of the project. Its scripts run, but they reach nothing of the workbench. */
export function HtmlPreview({
  projectId,
  path,
  html,
}: {
  readonly projectId: string;
  readonly path: string;
  readonly html: string;
}) {
  const { value: page } = useReading(
    () => prepareHtmlPage(html, projectId, path),
    `${projectId}/${path}/${html}`,
  );
  return (
    <div className={style.page}>
      {page ? (
        <iframe
          title={`${path} HTML 预览`}
          srcDoc={page}
          sandbox="allow-forms allow-modals allow-popups allow-scripts"
        />
      ) : (
        <p className={`row-flex ${style.cover}`} role="status">
          <Spinner />
          正在准备 HTML 预览…
        </p>
      )}
    </div>
  );
}
