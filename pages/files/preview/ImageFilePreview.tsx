import { ImageOff } from 'lucide-react';
import { imageTypeLabel } from '../../../shared/fileKinds';
import { MAX_IMAGE_BYTES } from '../../../shared/imageLimit';
import { Icon } from '../../kit/Icon';
import { PathName } from '../../kit/PathName';
import { readPicture } from '../../reading/readPicture';
import { errorText } from '../../stores/errorText';
import { useReading } from '../../stores/useReading';
import style from './preview.module.css';

/** One picture of the project, never larger than it is. */
export function ImageFilePreview({
  filePath,
  projectId,
}: {
  readonly filePath: string;
  readonly projectId: string;
}) {
  const { value: url, reason } = useReading(
    () => readPicture(projectId, filePath, MAX_IMAGE_BYTES),
    `${projectId}:${filePath}`,
  );
  if (reason !== undefined) {
    return (
      <div className={`empty ${style.refused}`} role="alert">
        <Icon of={ImageOff} size={24} />
        <b>无法预览图片</b>
        <p>{errorText(reason)}</p>
      </div>
    );
  }
  return (
    <figure className={style.picture}>
      <div>
        {url ? <img src={url} alt={filePath} /> : <div className={`skeleton ${style.loading}`} />}
      </div>
      <figcaption>
        <PathName path={filePath} />
        <span>{imageTypeLabel(filePath)}</span>
      </figcaption>
    </figure>
  );
}
