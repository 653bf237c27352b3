import {
  File,
  FileArchive,
  FileBraces,
  FileChartColumn,
  FileCode,
  FileCog,
  FileHeadphone,
  FileText,
  Film,
  Folder,
  Image,
  type LucideIcon,
} from 'lucide-react';
import { type FileKind, fileKindLabel, fileKindOf } from '../../shared/fileKinds';
import { Icon, type IconSize } from './Icon';

const fileKindIcons: Readonly<Record<FileKind, LucideIcon>> = {
  archive: FileArchive,
  audio: FileHeadphone,
  code: FileCode,
  config: FileCog,
  folder: Folder,
  image: Image,
  json: FileBraces,
  markdown: FileText,
  pdf: File,
  spreadsheet: FileChartColumn,
  text: File,
  video: Film,
};

/** The picture of a file's kind, in the colour of that kind. */
export function FileKindIcon({
  kind = 'file',
  path = '',
  size = 15,
}: {
  readonly kind?: 'file' | 'directory';
  readonly path?: string;
  readonly size?: IconSize;
}) {
  const fileKind = fileKindOf(path, kind);
  return (
    <Icon
      of={fileKindIcons[fileKind]}
      size={size}
      className={`k-${fileKind}`}
      label={fileKindLabel(fileKind)}
    />
  );
}
