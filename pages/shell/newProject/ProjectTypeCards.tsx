import { Book, Clapperboard, Film, type LucideIcon, PanelsTopLeft } from 'lucide-react';
import { RadioGroup } from 'radix-ui';
import type { ProjectScene } from '../../../shared/records/project';
import { Icon } from '../../kit/Icon';
import styles from './ProjectTypeCards.module.css';

interface TypeCard {
  readonly id: string;
  /** Without one, the kind is still to come. */
  readonly scene?: ProjectScene;
  readonly icon: LucideIcon;
  readonly label: string;
  readonly note: string;
}

const projectTypeCards: readonly TypeCard[] = [
  {
    id: 'novel',
    scene: 'novel',
    icon: Book,
    label: '网文小说',
    note: '卷 / 章 / 正文，长篇连载与日更',
  },
  {
    id: 'short-drama',
    scene: 'short-drama',
    icon: Clapperboard,
    label: '短剧剧本',
    note: '分集 / 剧本 / 镜头意图，交 A 组剧本包',
  },
  { id: 'ai-drama', icon: Film, label: 'AI短剧', note: '视频生成与成片' },
  { id: 'comic', icon: PanelsTopLeft, label: '漫画', note: '分镜与画面生成' },
];

/** The kinds of work, of which one can be chosen. */
export function ProjectTypeCards({
  value,
  onChange,
}: {
  readonly value: ProjectScene | undefined;
  readonly onChange: (scene: ProjectScene) => void;
}) {
  return (
    <RadioGroup.Root
      className={styles.cards}
      aria-label="项目类型"
      // An empty value is none of them; without a value the cards would keep one of their own.
      value={value ?? ''}
      onValueChange={(id) => {
        const scene = projectTypeCards.find((card) => card.id === id)?.scene;
        if (scene) onChange(scene);
      }}
    >
      {projectTypeCards.map(({ id, scene, icon, label, note }) => (
        <RadioGroup.Item key={id} className={styles.card} value={id} disabled={!scene}>
          <Icon of={icon} />
          <b>
            {label}
            {!scene && <span className="tag">敬请期待</span>}
          </b>
          <small>{note}</small>
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  );
}
