import { Book, Cloud } from 'lucide-react';
import { AccountCorner } from '../account/AccountCorner';
import { Icon } from '../kit/Icon';
import { useConversationStore } from '../stores/conversationStore';
import { SidebarQuickActions } from './SidebarQuickActions';

/** The author's works and their conversations. */
export function WorkspaceSidebar() {
  const { projects, projectConversations, selectedConversation, selectConversation } =
    useConversationStore();
  return (
    <aside className="sidebar">
      <div className="side-head">
        <SidebarQuickActions />
      </div>
      <div className="side-list">
        {projects.map((project) => (
          <section className="side-project" key={project.id}>
            <button
              type="button"
              className="side-row"
              onClick={() => selectConversation(project, null)}
            >
              <Icon of={project.location === 'cloud' ? Cloud : Book} />
              <span className="fade">{project.name}</span>
            </button>
            {projectConversations[project.id]?.map((conversation) => (
              <button
                type="button"
                className="side-row side-sub"
                key={conversation.id}
                aria-current={conversation === selectedConversation ? 'page' : undefined}
                onClick={() => selectConversation(project, conversation.id)}
              >
                <span className="fade">{conversation.title}</span>
              </button>
            ))}
          </section>
        ))}
      </div>
      <div className="side-foot">
        <AccountCorner />
      </div>
    </aside>
  );
}
