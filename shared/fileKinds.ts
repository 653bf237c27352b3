const EXTENSIONS = {
  image: '.avif .bmp .gif .ico .jpeg .jpg .png .svg .webp',
  code: '.astro .c .cc .cpp .cs .css .go .graphql .gql .h .hpp .htm .html .java .js .jsx .kt .kts .less .lua .mjs .php .py .rb .rs .scss .sh .svelte .swift .ts .tsx .vue',
  json: '.json .jsonc .jsonl .lock .map',
  markdown: '.markdown .md .mdown .mdx',
  spreadsheet: '.csv .numbers .tsv .xls .xlsx',
  archive: '.7z .bz2 .dmg .gz .pkg .rar .tar .tgz .xz .zip',
  audio: '.aac .flac .m4a .mp3 .ogg .opus .wav',
  video: '.avi .m4v .mkv .mov .mp4 .webm',
  pdf: '.pdf',
  config:
    '.babelrc .conf .config .editorconfig .env .eslintrc .gitignore .npmrc .prettierrc .toml .yaml .yml',
  text: '.log .rtf .text .txt',
} as const;

export type FileKind = keyof typeof EXTENSIONS | 'folder';

const kindsByExtension = new Map<string, FileKind>(
  Object.entries(EXTENSIONS).flatMap(([kind, extensions]) =>
    extensions.split(' ').map((extension) => [extension, kind as FileKind] as const),
  ),
);

const EDITABLE_KINDS: ReadonlySet<FileKind> = new Set([
  'code',
  'config',
  'json',
  'markdown',
  'text',
]);
const EDITABLE_TABLES: ReadonlySet<string> = new Set(['.csv', '.tsv']);

/** From the last full stop of the file's name on, in lower case; a name without one has none. */
function endingOf(path: string): string {
  const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
  const point = name.lastIndexOf('.');
  return point < 0 ? '' : name.slice(point).toLowerCase();
}

/** "番外#3.md" is a name; only behind one of no known kind do these signs begin a link's own words. */
function extensionOf(path: string): string {
  const ending = endingOf(path);
  return kindsByExtension.has(ending) ? ending : endingOf(path.replace(/[?#].*$/s, ''));
}

export function fileKindOf(path = '', entryKind: 'file' | 'directory' = 'file'): FileKind {
  if (entryKind === 'directory') return 'folder';
  return kindsByExtension.get(extensionOf(path)) ?? 'text';
}

/** Of what is read and edited as a document. Not .mdx: its program parts are no prose. */
const MARKDOWN_ENDING = /\.(?:md|markdown|mdown)$/i;

export const isMarkdownPath = (path: string): boolean => MARKDOWN_ENDING.test(path);

export const withoutMarkdownEnding = (path: string): string => path.replace(MARKDOWN_ENDING, '');

export const isImagePath = (path: string): boolean => fileKindOf(path) === 'image';

export function isEditableTextPath(path: string): boolean {
  const extension = extensionOf(path);
  const kind = kindsByExtension.get(extension);
  return EDITABLE_TABLES.has(extension) || (kind !== undefined && EDITABLE_KINDS.has(kind));
}

export const imageTypeLabel = (path: string): string =>
  extensionOf(path).slice(1).toUpperCase() || 'IMAGE';

const LABELS: Readonly<Record<FileKind, string>> = {
  archive: '压缩文件',
  audio: '音频文件',
  code: '代码文件',
  config: '配置文件',
  folder: '文件夹',
  image: '图片文件',
  json: 'JSON 文件',
  markdown: 'Markdown 文件',
  pdf: 'PDF 文件',
  spreadsheet: '表格文件',
  text: '文本文件',
  video: '视频文件',
};

export const fileKindLabel = (kind: FileKind): string => LABELS[kind];
