import { ArrowLeft } from 'lucide-react';
import { type KeyboardEvent, useRef, useState } from 'react';
import { withoutGoalCommand } from '../../../shared/goalCommand';
import { NEW_WORK_DESCRIPTIONS } from '../../../shared/newWorks';
import type { ProjectScene } from '../../../shared/records/project';
import type { ProjectLocation } from '../../bridge/projectOperations';
import { BrandMark } from '../../kit/BrandMark';
import { IconButton } from '../../kit/Button';
import { Segmented, Select } from '../../kit/Choice';
import { FormError } from '../../kit/FormError';
import { useConversationStore } from '../../stores/conversationStore';
import { readEntry, writeEntry } from '../../stores/pageStorage';
import { useSettingsStore } from '../../stores/settingsStore';
import { useOneAction } from '../../stores/useOneAction';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import { WindowsAppMenu } from '../WindowsAppMenu';
import { EmptyProjectForm } from './EmptyProjectForm';
import { Examples } from './Examples';
import { giveBackIdea, leaveIdea, takeIdea, useIdea, writeIdea } from './idea';
import styles from './NewProjectScreen.module.css';
import { PromptCard } from './PromptCard';

const LOCATION_KEY = 'inkloom:new-project-location';

const locations = [
  { value: 'local', label: '本地 · 当前电脑' },
  { value: 'cloud', label: '云端 · 跨端访问' },
] as const;

const projectTypePrompts = {
  novel: {
    label: '网文小说',
    placeholder: '描述你想写的小说，比如「一个能听见谎言的少女，误入了全员说真话的城市」…',
  },
  'short-drama': {
    label: '短剧剧本',
    placeholder: '描述你想写的短剧，比如「重生后不再做豪门替身，转身成为前夫的甲方」…',
  },
};

const kinds = (['novel', 'short-drama'] as const).map((value) => ({
  value,
  label: projectTypePrompts[value].label,
}));

const readLocation = (): ProjectLocation =>
  readEntry(LOCATION_KEY) === 'cloud' ? 'cloud' : 'local';

/** A work is named after the first words that its author says about it. */
const projectNameFrom = (prompt: string): string =>
  Array.from(withoutGoalCommand(prompt.trim()).split('\n')[0] ?? '')
    .slice(0, 24)
    .join('');

/** The author's own keys move the page while the page itself has the focus. */
function scrollByKeys(event: KeyboardEvent<HTMLElement>): void {
  const page = event.currentTarget;
  if (event.target !== page) return;
  const step = page.clientHeight * 0.9;
  const top = {
    PageDown: page.scrollTop + step,
    PageUp: page.scrollTop - step,
    Home: 0,
    End: page.scrollHeight,
  }[event.key];
  if (top === undefined) return;
  event.preventDefault();
  page.scrollTo({ top, behavior: 'instant' });
}

/** Sends the first message. Whoever has typed on meanwhile finds those words in the composer. */
function sendFirst(text: string, typedSince: string): void {
  const workspace = () => useWorkspaceStore.getState();
  workspace().setInstruction(text);
  void useConversationStore.getState().handleSubmit();
  workspace().setInstruction(workspace().instruction + typedSince);
}

/** Where a new work begins: with a sentence about it, or with an empty folder. */
export function NewProjectScreen() {
  const close = () => useSettingsStore.getState().setCreationPageOpen(false);
  const [scene, setScene] = useState<ProjectScene>('novel');
  const [location, setLocation] = useState(readLocation);
  const idea = useIdea();
  const [example, setExample] = useState('');
  const { isBusy, error, act } = useOneAction();
  const isCreating = useRef(false);

  /** Answers whether there is a new project now; the page stays when there is none. */
  const create = async (name: string): Promise<boolean> => {
    isCreating.current = true;
    const isThere = await act(async () => {
      const description = NEW_WORK_DESCRIPTIONS[scene];
      await useConversationStore.getState().createProject({ name, scene, location, description });
      // Whoever has begun a work writes on in its first conversation.
      useWorkspaceStore.getState().incrementComposerFocusSignal();
    }, '创建项目失败');
    isCreating.current = false;
    return isThere;
  };

  /** An example takes the place of the one before it, and never that of the author's own words. */
  const chooseExample = (next: string) => {
    const isLast = example !== '' && idea.endsWith(example);
    const own = (isLast ? idea.slice(0, -example.length) : idea).trimEnd();
    writeIdea(own ? `${own}\n${next}` : next);
    setExample(next);
  };

  const start = async () => {
    if (isCreating.current || idea.trim() === '') return;
    const text = takeIdea();
    if (!(await create(projectNameFrom(text)))) {
      giveBackIdea();
      return;
    }
    sendFirst(text, leaveIdea());
    close();
  };
  const createEmpty = async (name: string) => {
    if (name && !isCreating.current && (await create(name))) close();
  };

  return (
    <div className={styles.screen}>
      <header className="head is-window-start">
        <IconButton icon={ArrowLeft} title="返回工作区" onClick={close} />
        <h1>新建项目</h1>
        <span className="grow" />
        <WindowsAppMenu />
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a page that scrolls is moved by keys. */}
      <main className={styles.page} tabIndex={0} onKeyDown={scrollByKeys}>
        <span className={styles.watermark} aria-hidden="true">
          INKLOOM
        </span>
        <div className={`stack ${styles.column}`}>
          <p className="faint">Inkloom / 长篇与短剧的写作工作台</p>
          <BrandMark />
          <h2 className={styles.title}>
            今天想做点什么<b>{projectTypePrompts[scene].label}</b>？
          </h2>
          <div className={`apart ${styles.choices}`}>
            <Select
              className={styles.location}
              label="项目保存位置"
              value={location}
              onChange={(value) => {
                setLocation(value);
                writeEntry(LOCATION_KEY, value);
              }}
              options={locations}
            />
            <Segmented label="作品类型" value={scene} onChange={setScene} options={kinds} />
          </div>
          <PromptCard
            text={idea}
            onChange={writeIdea}
            placeholder={projectTypePrompts[scene].placeholder}
            hint={
              location === 'cloud'
                ? '项目保存在云端，关闭客户端后任务仍会继续。'
                : '项目保存在当前电脑。'
            }
            isBusy={isBusy}
            onSubmit={() => void start()}
          />
          <FormError>{error}</FormError>
          <p className="fine">发送后创建项目并开始 AI 创作，将按所选模型消耗算力。</p>
          <Examples scene={scene} onChoose={chooseExample} />
          <EmptyProjectForm isBusy={isBusy} onCreate={(name) => void createEmpty(name)} />
        </div>
      </main>
    </div>
  );
}
