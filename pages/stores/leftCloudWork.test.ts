import { expect, test } from 'vitest';
import { useAuthStore } from './authStore';
import { leaveCloudWork, returnToCloudWork } from './leftCloudWork';
import { useWorkspaceStore } from './workspaceStore';

const work = 'cloud:u1:w1';

test.each([
  ['its author comes back', 'u1', 'here', [{ id: work }], work],
  ['somebody else signs in', 'u2', 'here', [{ id: work }], 'here'],
  ['its author has turned to another', 'u1', 'chosen', [{ id: work }], 'chosen'],
  ['it was deleted meanwhile', 'u1', 'here', [], 'here'],
])('a work whose session ended is there again when %s', async (_what, id, now, works, expected) => {
  const { setSelection } = useWorkspaceStore.getState();
  setSelection('here', null);
  const turned = Promise.resolve();
  leaveCloudWork({ projectId: work, conversationId: 'c' }, turned);
  await turned;
  setSelection(now, null);
  useAuthStore.setState({ state: { status: 'signed-in', user: { id } } as never });
  await returnToCloudWork(works);
  const { selectedProjectId, selectedConversationId } = useWorkspaceStore.getState();
  expect([selectedProjectId, selectedConversationId]).toEqual([
    expected,
    expected === work ? 'c' : null,
  ]);
});
