import { ChevronDown } from 'lucide-react';
import { useState } from 'react';
import type { ListedProject } from '../bridge/projectOperations';
import { Icon } from '../kit/Icon';
import { PathName } from '../kit/PathName';
import { Popover } from '../kit/Popover';
import { SearchField } from '../kit/SearchField';
import { useConversationStore } from '../stores/conversationStore';
import { useWorkspaceStore } from '../stores/workspaceStore';
import style from './HomeState.module.css';
import { projectIcon } from './sidebar/ProjectSection';

/** Says in which work the new conversation begins, and lets the author take another one. */
export function ProjectPicker({ project }: { readonly project: ListedProject }) {
  const projects = useConversationStore((store) => store.projects);
  const [isOpen, setIsOpen] = useState(false);
  const [query, setQuery] = useState('');
  const words = query.trim().toLocaleLowerCase();
  const found = projects.filter(({ name }) => name.toLocaleLowerCase().includes(words));
  /** What Enter takes: nothing before a word is typed. */
  const best = words ? found[0] : undefined;
  const choose = ({ id }: ListedProject) => {
    setIsOpen(false);
    useWorkspaceStore.getState().moveNewSheet(id, project.folderPath);
  };
  return (
    <Popover
      className={style.projects}
      open={isOpen}
      onOpenChange={(open) => {
        setIsOpen(open);
        setQuery('');
      }}
      trigger={
        <button type="button" className="project-pick" title="选择项目">
          <Icon of={projectIcon(project)} size={14} />
          <PathName path={project.name} />
          <Icon of={ChevronDown} size={12} />
        </button>
      }
    >
      <form
        onSubmit={(event) => {
          event.preventDefault();
          if (best) choose(best);
        }}
      >
        <SearchField
          label="搜索项目"
          className="field field-plain"
          value={query}
          onChange={setQuery}
        />
      </form>
      <div className={style.projectList}>
        {found.length === 0 && <p className="menu-label">未找到匹配的项目</p>}
        {found.map((candidate) => (
          <button
            type="button"
            className="menu-item"
            key={candidate.id}
            aria-current={candidate.id === project.id ? 'true' : undefined}
            data-highlighted={candidate === best ? '' : undefined}
            onClick={() => choose(candidate)}
          >
            <Icon of={projectIcon(candidate)} />
            <PathName path={candidate.name} />
          </button>
        ))}
      </div>
    </Popover>
  );
}
