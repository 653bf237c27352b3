import { useRef, useState } from 'react';
import { resolveDomainViewSections } from '../../../shared/pageViews';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { SiteDrawer } from '../pieces/SiteDrawer';
import { usePanelWidthTier } from '../pieces/widthTier';
import type { GraphMode } from './graphDrawing';
import { RelationsCard } from './RelationsCard';
import { RoleDetail } from './RoleDetail';
import { RoleLibrary } from './RoleLibrary';
import { rolesWithKeys } from './roles';

/** The people of a work, and who stands to whom. */
export function CharactersPage() {
  const view = useProjectSiteStore(({ domain }) => domain?.view);
  const characters = useProjectSiteStore(({ domain }) => domain?.archive.characters);
  const panel = useRef<HTMLElement>(null);
  const { tier } = usePanelWidthTier(panel);
  const [chosenMode, chooseMode] = useState<GraphMode>();
  const [openRole, setOpenRole] = useState<string>();
  const opened = rolesWithKeys(characters?.roles).find(({ key }) => key === openRole)?.entry;
  // Whoever left the archive does not slip in again should they come back.
  if (openRole !== undefined && !opened) setOpenRole(undefined);

  const sections = {
    roles: <RoleLibrary key="roles" roles={characters?.roles} onOpenRole={setOpenRole} />,
    relations: (
      <RelationsCard
        key="relations"
        characters={characters}
        mode={chosenMode ?? (tier === 'narrow' ? 'group' : 'radial')}
        onOpenRole={setOpenRole}
        onChooseMode={chooseMode}
      />
    ),
  };
  return (
    <div
      className="site-page"
      ref={(page) => {
        // A scrollbar beside the page does not make the panel any narrower.
        panel.current = page?.closest<HTMLElement>('.site') ?? null;
      }}
    >
      {resolveDomainViewSections(view, 'characters').map(
        ({ id }) => sections[id as keyof typeof sections],
      )}
      {opened && (
        <SiteDrawer title={opened.name} onClose={() => setOpenRole(undefined)}>
          <RoleDetail role={opened} roles={characters?.roles} />
        </SiteDrawer>
      )}
    </div>
  );
}
