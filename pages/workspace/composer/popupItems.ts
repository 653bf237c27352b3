import { Book, Folder, Goal, type LucideIcon, Package, PawPrint, Search } from 'lucide-react';
import { libraryMention } from '../../../shared/libraryMentions';
import type { LibraryBook } from '../../../shared/records/feeds';
import type { ProjectFileEntry } from '../../../shared/records/file';
import { searched } from '../../../shared/simplified';
import { bridge } from '../../bridge/bridge';
import { track } from '../../stores/analytics';
import { useConversationStore } from '../../stores/conversationStore';
import { errorText } from '../../stores/errorText';
import { entryDirectoryHint, rankFiles } from './fileRanking';
import { readerCountLabel } from './labels';
import { type ComposerSkill, skillDirectiveKey, skillSourceLabel } from './skills';

export type ReferenceScope = 'all' | 'file' | 'library';

export const referenceScopes: readonly {
  readonly value: ReferenceScope;
  readonly label: string;
}[] = [
  { value: 'all', label: '全部' },
  { value: 'file', label: '文件' },
  { value: 'library', label: '图书馆' },
];

export const ENTER = '↵';

export interface ComposerMenuItem {
  readonly key: string;
  readonly group: 'file' | 'library' | 'command' | 'hidden' | 'skill';
  readonly label: string;
  readonly description?: string;
  readonly endLabel?: string;
  readonly icon: LucideIcon | Pick<ProjectFileEntry, 'kind' | 'path'>;
  /** Text that takes the place of the word, or something else to do. */
  readonly choose: { readonly insert: string } | (() => void);
}

export const groupLabels: Readonly<Record<ComposerMenuItem['group'], string>> = {
  file: '文件',
  library: '图书馆',
  skill: 'Skills',
  command: '命令',
  hidden: '动作',
};

const FILES = 9;
const FILES_BESIDE_BOOKS = 6;
const BOOKS_BESIDE_FILES = 3;

const fileItem = (entry: ProjectFileEntry): ComposerMenuItem => ({
  key: `file-${entry.path}`,
  group: 'file',
  label: entry.name,
  description: entryDirectoryHint(entry),
  icon: entry,
  choose: { insert: `@${entry.path} ` },
});

const bookItem = ({
  id,
  title,
  category,
  readerCount,
  platform,
}: LibraryBook): ComposerMenuItem => ({
  key: `library-${id || title}`,
  group: 'library',
  label: `《${title}》`,
  description: [category, readerCountLabel(readerCount), platform].filter(Boolean).join(' · '),
  icon: Book,
  choose: { insert: `参考 ${libraryMention(title)} 的拆书资料，` },
});

const noBook: ComposerMenuItem = {
  key: 'open-files-empty',
  group: 'hidden',
  label: '没有匹配的书',
  description: '换个书名再试',
  icon: Search,
  choose: () => {},
};

const openFiles = () => useConversationStore.getState().openFiles();

const noFile: ComposerMenuItem = {
  ...noBook,
  label: '打开文件面板',
  description: '换个关键词再试，或者在右侧面板浏览项目文件',
  choose: openFiles,
};

/** What the word behind an "@" can become. */
export function mentionItems(
  files: readonly ProjectFileEntry[],
  books: readonly LibraryBook[],
  query: string,
  scope: ReferenceScope,
): readonly ComposerMenuItem[] {
  const fileItems = scope === 'library' ? [] : rankFiles(files, query, FILES).map(fileItem);
  const bookItems = scope === 'file' ? [] : books.map(bookItem);
  return scope === 'all'
    ? [...bookItems.slice(0, BOOKS_BESIDE_FILES), ...fileItems.slice(0, FILES_BESIDE_BOOKS)]
    : [...bookItems, ...fileItems];
}

/** Stands alone where nothing answers the query. */
export const noMention = (scope: ReferenceScope): ComposerMenuItem =>
  scope === 'library' ? noBook : noFile;

async function openPet(): Promise<void> {
  const { showNotice } = useConversationStore.getState();
  try {
    await bridge.setPetEnabled(true);
    showNotice('桌宠已打开', '可以在设置或桌宠右键菜单中关闭。');
  } catch (error) {
    showNotice('桌宠打开失败', errorText(error, '请稍后重试。'));
  }
}

const showSkills: ComposerMenuItem = {
  key: 'open-skills',
  group: 'hidden',
  label: '查看 Skills',
  description: '查看当前项目可用技能',
  icon: Package,
  choose: () => useConversationStore.getState().openSkillsPage(),
};

const commands: readonly ComposerMenuItem[] = [
  {
    key: 'goal-mode',
    group: 'command',
    label: 'Goal',
    description: '启动一个以目标为导向的任务，并持续运行直到完成',
    endLabel: ENTER,
    icon: Goal,
    choose: { insert: '/goal ' },
  },
  {
    key: 'open-files',
    group: 'hidden',
    label: '打开项目文件',
    description: '切到右侧项目文件列表',
    icon: Folder,
    choose: openFiles,
  },
  showSkills,
  {
    key: 'open-pet',
    group: 'hidden',
    label: '打开桌宠',
    description: '在桌面上显示桌宠',
    icon: PawPrint,
    choose: () => void openPet(),
  },
];

const skillItem = (skill: ComposerSkill): ComposerMenuItem => ({
  key: `skill-${skill.skillKey ?? skill.name}`,
  group: 'skill',
  label: `/${skill.name}`,
  description: skill.description || skill.path || '',
  endLabel: skillSourceLabel(skill),
  icon: Package,
  choose: { insert: `/${skillDirectiveKey(skill)} ` },
});

/** What the word behind a "/" can become. The skills are those that may be used, where there are any. */
export function slashItems(
  skills: readonly ComposerSkill[] | undefined,
  query: string,
): readonly ComposerMenuItem[] {
  const words = searched(query);
  const offered = skills ? commands : commands.filter((command) => command !== showSkills);
  return [...offered, ...(skills ?? []).map(skillItem)].filter(({ label, description = '' }) =>
    searched(`${label} ${description}`).includes(words),
  );
}

export function trackLibraryChoice({ key, group }: ComposerMenuItem): void {
  if (group !== 'library') return;
  track('rank_reference_clicked', { bookId: key.replace('library-', ''), source: 'composer' });
}
