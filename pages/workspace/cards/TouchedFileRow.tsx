import type { ReactNode } from 'react';
import { PathName } from '../../kit/PathName';
import { ChangeCounts } from '../../reading/diff/ChangeCounts';
import { changeActionLabel, type TouchedFile } from '../../reading/diff/touchedFiles';

const hasOtherWriter = ({ changes }: TouchedFile): boolean =>
  changes.some((change) => change.hasOtherWriter);

/** A changed file in one line, with what can be done to it alone. */
export function TouchedFileRow({
  file,
  onOpen,
  children,
}: {
  readonly file: TouchedFile;
  readonly onOpen: (path: string) => void;
  readonly children?: ReactNode;
}) {
  const { path } = file;
  return (
    <div className="files-row">
      <button type="button" className="grow" title={path} onClick={() => onOpen(path)}>
        <span className="what">{changeActionLabel(file)}</span>
        <PathName path={path} className="grow" />
        {hasOtherWriter(file) && <span className="tag">另一对话也写过</span>}
        <ChangeCounts files={[file]} />
      </button>
      {children}
    </div>
  );
}
