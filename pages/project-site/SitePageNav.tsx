import {
  Album,
  type LucideIcon,
  Map as MapIcon,
  Route,
  Rows3,
  ScrollText,
  UsersRound,
} from 'lucide-react';
import { enabledScenePages, type SceneDefinition, type ScenePage } from '../../shared/scenes';
import { Icon } from '../kit/Icon';

const PAGE_NAV_ICONS: Readonly<Record<string, LucideIcon | undefined>> = {
  overview: Album,
  settings: MapIcon,
  characters: UsersRound,
  plot: Route,
  manuscript: ScrollText,
  episodes: Rows3,
  script: ScrollText,
};
const SKELETONS = ['a', 'b', 'c', 'd', 'e'];

/** The page that the navigation marks: a page that is shown though it is switched off has no button. */
export const activeNavPageId = (
  pages: readonly ScenePage[],
  activePageId: string,
): string | undefined => (pages.find(({ id }) => id === activePageId) ?? pages[0])?.id;

/** The pages of the work, as its table of pages names them. */
export function SitePageNav({
  definition,
  activePageId,
  loading,
  onSelectPage,
}: {
  readonly definition: SceneDefinition;
  readonly activePageId: string;
  readonly loading: boolean;
  readonly onSelectPage: (id: string) => void;
}) {
  const pages = enabledScenePages(definition);
  const marked = activeNavPageId(pages, activePageId);
  return (
    <nav className="tabs" aria-label="项目总控导航">
      {loading
        ? SKELETONS.map((key) => <i key={key} className="skeleton" />)
        : pages.map(({ id, label }) => {
            const icon = PAGE_NAV_ICONS[id];
            return (
              <button
                key={id}
                type="button"
                title={label}
                aria-current={id === marked ? 'page' : undefined}
                onClick={() => onSelectPage(id)}
              >
                {icon && <Icon of={icon} size={14} />}
                {label}
              </button>
            );
          })}
    </nav>
  );
}
