import type { ExpertRecord } from '../../../shared/records/expert';
import { bridge } from '../../bridge/bridge';
import { useConversationStore } from '../../stores/conversationStore';

/** Asks first; whoever wrote an expert does not want to write them twice. */
export const askToDeleteExpert = ({ id, name }: ExpertRecord): void =>
  useConversationStore.getState().ask({
    kind: 'confirm',
    title: `删除 ${name}？`,
    description: '只删除本机专家配置，保留历史消息和 Skill。使用该专家的对话需重新选择专家。',
    confirmText: '删除',
    destructive: true,
    onConfirm: async () => {
      await bridge.deleteLocalExpert(id);
      useConversationStore.setState(({ experts }) => ({
        experts: experts.filter((expert) => expert.id !== id),
      }));
      // As if the author had taken it away before: the pins are kept in two more places.
      await useConversationStore.getState().setExpertPinned(id, false);
    },
  });
