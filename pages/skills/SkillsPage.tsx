import { useEffect, useState } from 'react';
import type { ExpertRecord } from '../../shared/records/expert';
import type { SkillRecord } from '../../shared/records/skill';
import { projectCapabilities } from '../cloud/cloudIds';
import { WorkspacePageLayout } from '../shell/WorkspacePageLayout';
import { useConversationStore } from '../stores/conversationStore';
import { type SkillMarketTab, useSettingsStore } from '../stores/settingsStore';
import { startSkillConversation } from '../stores/skillConversations';
import { UserSkillImportDialog } from '../workspace/ownSkills/UserSkillImportDialog';
import { ExpertDetailDialog } from './experts/ExpertDetailDialog';
import { ExpertShelf } from './experts/ExpertShelf';
import { LocalExpertEditor } from './experts/LocalExpertEditor';
import { MyExperts } from './experts/MyExperts';
import { MySkills } from './MySkills';
import { SkillDetailDialog } from './SkillDetailDialog';
import { SkillShelf } from './SkillShelf';
import { skillIdentity } from './skillTexts';

const TABS: readonly (readonly [SkillMarketTab, string])[] = [
  ['skills', '技能'],
  ['experts', '专家'],
  ['my-skills', '我的技能'],
  ['my-experts', '我的专家'],
];

const show = (skillMarketTab: SkillMarketTab) => useSettingsStore.setState({ skillMarketTab });

function MarketTabs({ tab }: { readonly tab: SkillMarketTab }) {
  return (
    <nav className="tabs" aria-label="技能与专家">
      {TABS.map(([name, label]) => (
        <button
          key={name}
          type="button"
          aria-current={name === tab ? 'page' : undefined}
          onClick={() => show(name)}
        >
          {label}
        </button>
      ))}
    </nav>
  );
}

/** The service runs the messages of its works without the skills of this computer. */
const NoSkillsHere = () => (
  <div className="empty page-empty">
    <p>
      <b>云端作品用不了技能</b>在左侧打开一部本地作品，这里就会列出官方、社区和你自己的技能。
    </p>
  </div>
);

/** The skills of the agent and the experts who use them: those on offer, and the author's own. */
export function SkillsPage() {
  const tab = useSettingsStore((settings) => settings.skillMarketTab);
  const skills = useConversationStore((store) => store.skills);
  const experts = useConversationStore((store) => store.experts);
  const projectId = useConversationStore(({ selectedProject }) => selectedProject?.id);
  const hasSkills = projectId === undefined || projectCapabilities(projectId).localSkills;
  const [openSkill, setOpenSkill] = useState('');
  const [openExpert, setOpenExpert] = useState('');
  const [isImporting, setIsImporting] = useState(false);
  const [edited, setEdited] = useState<ExpertRecord | 'new' | null>(null);
  const skill = skills.find((known) => !known.removed && skillIdentity(known) === openSkill);
  const expert = experts.find(({ id, enabled }) => enabled && id === openExpert);

  // biome-ignore lint/correctness/useExhaustiveDependencies: every project has a catalogue of its own.
  useEffect(() => {
    // Without an answer the page shows what is installed, and can be refreshed by hand.
    useConversationStore
      .getState()
      .lookForRemoteSkills()
      .catch(() => {});
  }, [projectId]);

  const openInstalled = (installed: SkillRecord) => {
    setIsImporting(false);
    show('my-skills');
    setOpenSkill(skillIdentity(installed));
  };
  const edit = (target: ExpertRecord | 'new') => {
    setOpenExpert('');
    setEdited(target);
  };
  const ofSkills = { onImport: () => setIsImporting(true), onOpen: setOpenSkill };
  const ofExperts = { onCreate: () => edit('new'), onOpen: setOpenExpert };

  return (
    <WorkspacePageLayout tabs={<MarketTabs tab={tab} />}>
      <div className="page" key={tab}>
        <div className="page-column">
          {!hasSkills && tab.endsWith('skills') && <NoSkillsHere />}
          {hasSkills && tab === 'skills' && <SkillShelf {...ofSkills} />}
          {hasSkills && tab === 'my-skills' && <MySkills {...ofSkills} />}
          {tab === 'experts' && <ExpertShelf {...ofExperts} />}
          {tab === 'my-experts' && <MyExperts {...ofExperts} onEdit={edit} />}
        </div>
      </div>
      {skill && (
        <SkillDetailDialog
          skill={skill}
          onClose={() => setOpenSkill('')}
          onUse={() => startSkillConversation(skillIdentity(skill))}
        />
      )}
      {expert && (
        <ExpertDetailDialog expert={expert} onClose={() => setOpenExpert('')} onEdit={edit} />
      )}
      {isImporting && (
        <UserSkillImportDialog onClose={() => setIsImporting(false)} onInstalled={openInstalled} />
      )}
      {edited && (
        <LocalExpertEditor
          expert={edited === 'new' ? undefined : edited}
          onClose={() => setEdited(null)}
          onSaved={() => show('my-experts')}
        />
      )}
    </WorkspacePageLayout>
  );
}
