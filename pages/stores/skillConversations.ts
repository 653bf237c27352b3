import { conversationKey } from '../../shared/conversationKey';
import type { SkillRecord } from '../../shared/records/skill';
import { bridge } from '../bridge/bridge';
import { FREE_MODE } from './conversationModes';
import { useConversationStore } from './conversationStore';
import { errorText } from './errorText';
import { composerIn, NOTHING_UNSENT, useWorkspaceStore } from './workspaceStore';

export const CREATE_SKILL = 'builtin/create-skill';

const workspace = () => useWorkspaceStore.getState();
const conversations = () => useConversationStore.getState();

/** What was put into a composer last: as long as nobody has added a word, nothing is lost with it. */
let beginning = '';

function hasUnsentWords(conversationId: string | null): boolean {
  const key = conversationKey(workspace().selectedProjectId ?? '', conversationId);
  const { instruction, externalReferences } = composerIn(workspace(), key);
  return !['', beginning.trim()].includes(instruction.trim()) || externalReferences.length > 0;
}

/** The new sheet, which waits with whatever was begun there. */
const SHEET = null;

/**
 * For pages that begin a conversation of their own: what the author has typed is not theirs to drop, on the
 * new sheet or in another composer that they empty.
 */
export function askBeforeNewSheet(
  begin: () => void | Promise<void>,
  title = '开始新的对话？',
  emptied: readonly (string | null)[] = [SHEET],
): void {
  if (!emptied.some(hasUnsentWords)) {
    void begin();
    return;
  }
  conversations().ask({
    kind: 'confirm',
    title,
    description: '当前有未发送的内容或附件。继续会放弃这些草稿内容，历史对话保留。',
    cancelText: '返回保留草稿',
    confirmText: '放弃草稿并继续',
    onConfirm: begin,
  });
}

/** Opens the new sheet in free mode with this text. The conversation left behind keeps its mode alone. */
function openSheetWith(instruction: string, emptied: readonly (string | null)[]): void {
  beginning = instruction;
  conversations().createConversation();
  for (const id of emptied) workspace().setConversationComposerState(id, NOTHING_UNSENT);
  workspace().giveConversationMode(FREE_MODE);
  workspace().setInstruction(instruction);
  workspace().incrementComposerFocusSignal();
}

/** What the registry offers is installed on its first use. */
async function install(projectId: string, { id }: SkillRecord): Promise<boolean> {
  try {
    await bridge.installRemoteSkill(projectId, id);
    await conversations().reloadSelectedProjectSkills();
    return true;
  } catch (error) {
    conversations().showNotice('安装 Skill 失败', errorText(error, `无法安装 /${id}。`));
    return false;
  }
}

const isOffered = ({ installed, source }: SkillRecord) => !installed && source === 'system';

/** The list may still be on its way when the window has just opened. */
async function findSkill(key: string): Promise<SkillRecord | undefined> {
  const find = () => conversations().skills.find(({ skillKey }) => skillKey === key);
  if (!find())
    await conversations()
      .reloadSelectedProjectSkills()
      .catch(() => {});
  return find();
}

/** Begins a conversation whose first message asks for the skill; the author completes and sends it. */
export async function startSkillConversation(skillKey: string): Promise<void> {
  const { selectedProject, showNotice } = conversations();
  const { activePage } = workspace();
  if (!selectedProject) {
    showNotice('请选择项目', '请先选择或创建项目，再从技能库继续。');
    return;
  }
  const skill = await findSkill(skillKey);
  const isUsable = skill && (skill.installed || isOffered(skill));
  if (!isUsable || (skill.availability ?? 'ready') !== 'ready') {
    showNotice(
      '技能暂不可用',
      skillKey === CREATE_SKILL
        ? '请先同步内置技能，再点击创建技能。'
        : '请检查技能是否已安装及依赖是否满足。',
    );
    return;
  }
  if (isOffered(skill) && !(await install(selectedProject.id, skill))) return;
  // That may have taken long: whoever has gone on to write elsewhere is not called away.
  if (conversations().selectedProject?.id !== selectedProject.id) return;
  if (workspace().activePage !== activePage) return;
  const purpose = skillKey === CREATE_SKILL ? '我想创建一个技能，用于...' : '';
  const emptied = [workspace().selectedConversationId, SHEET];
  askBeforeNewSheet(
    () => openSheetWith(`/${skillKey} ${purpose}`, emptied),
    '开始新的技能对话？',
    emptied,
  );
}
