import { expect, test, vi } from 'vitest';
import { createCallDesk } from './toolCalls';

const openDesk = (value: string) => {
  const call = vi.fn(async () => value);
  const take = createCallDesk([{ name: 'count', description: '', inputSchema: {}, call }]);
  return { call, take: (id: unknown) => take(id, { name: 'count', arguments: {} }) };
};

test('a result that is too large to keep is given once, and its call not run again', async () => {
  const { call, take } = openDesk('x'.repeat(64 * 1024 * 1024));
  expect(await take(1)).toBeDefined();
  expect(await take(1)).toBeUndefined();
  expect(call).toHaveBeenCalledOnce();
});

test('a turn has 512 calls', async () => {
  const { take } = openDesk('');
  const results = await Promise.all(Array.from({ length: 513 }, (_, id) => take(id)));
  expect(results.findIndex((result) => !result)).toBe(512);
  expect(await take(0)).toBeDefined();
});

test('a list or a record that a model has written into a text is what it was to be', async () => {
  const call = vi.fn(async () => '');
  const properties = {
    tasks: { type: 'array' },
    profile: { type: 'object' },
    brief: { type: 'string' },
  };
  const take = createCallDesk([{ name: 'do', description: '', inputSchema: { properties }, call }]);
  const given = { tasks: '["查"]', profile: '["查"]', brief: '["查"]', other: '["查"]' };
  await take(1, { name: 'do', arguments: given });
  expect(call).toHaveBeenCalledWith({ ...given, tasks: ['查'] });
  await take(2, { name: 'do', arguments: { tasks: '查', profile: '{"name":"雾"}' } });
  expect(call).toHaveBeenLastCalledWith({ tasks: '查', profile: { name: '雾' } });
});
