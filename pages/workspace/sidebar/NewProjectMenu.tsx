import { FolderOpen, Plus } from 'lucide-react';
import { Menu, MenuItem, type MenuProps } from '../../kit/Menu';
import { useConversationStore } from '../../stores/conversationStore';

/** The two ways to a new work. */
export function NewProjectMenu({ trigger }: Pick<MenuProps, 'trigger'>) {
  const { openCreateProjectDialog, openProjectFromFolderDialog } = useConversationStore.getState();
  return (
    <Menu trigger={trigger}>
      <MenuItem icon={Plus} onSelect={openCreateProjectDialog}>
        新建空白项目
      </MenuItem>
      <MenuItem icon={FolderOpen} onSelect={openProjectFromFolderDialog}>
        使用现有文件夹
      </MenuItem>
    </Menu>
  );
}
