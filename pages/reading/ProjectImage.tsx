import { ImageOff } from 'lucide-react';
import { Icon } from '../kit/Icon';
import { useReading } from '../stores/useReading';
import style from './images.module.css';
import { readPicture } from './readPicture';

/** The picture as a data address. With a new revision it is read again, and stands until then. */
export function useProjectImage(projectId: string, path: string | undefined, revision?: string) {
  const { value: url, phase } = useReading(
    () => readPicture(projectId, path ?? ''),
    path ? `${projectId}:${path}` : null,
    revision,
  );
  return { url, hasFailed: phase === 'error' };
}

/** A picture of the project in the thread. */
export function ProjectImage({
  projectId,
  path,
  alt,
}: {
  readonly projectId: string;
  readonly path: string;
  readonly alt: string;
}) {
  const { url, hasFailed } = useProjectImage(projectId, path);
  if (hasFailed) {
    return (
      <p className={`fine muted ${style.missing}`}>
        <Icon of={ImageOff} size={14} />
        无法预览图片
      </p>
    );
  }
  return (
    <figure className={style.figure}>
      {url ? <img src={url} alt={alt} /> : <div className={`skeleton ${style.loading}`} />}
    </figure>
  );
}
