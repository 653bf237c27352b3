import { Download, PackagePlus } from 'lucide-react';
import { Button } from '../kit/Button';
import { CREATE_SKILL, startSkillConversation } from '../stores/skillConversations';

/** The two ways to a skill of one's own. */
export const SkillMakers = ({ onImport }: { readonly onImport: () => void }) => (
  <>
    <Button icon={PackagePlus} onClick={() => startSkillConversation(CREATE_SKILL)}>
      创建技能
    </Button>
    <Button icon={Download} onClick={onImport}>
      导入技能
    </Button>
  </>
);
