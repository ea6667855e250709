import { expect, test } from 'vitest';
import { companyRoomId } from '../../../common/ids.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { BridgeStore } from './bridge-store.ts';

test('a bridge keeps its status, cursor and owner, and only a real change of status counts', async () => {
  const store = new BridgeStore((await testServices()).db);
  const bridge = {
    kind: 'telegram' as const,
    conversationId: companyRoomId,
    secretId: 's',
    status: 'connecting',
    createdAt: 1,
    updatedAt: 1,
  };
  for (const id of ['b', 'a']) store.insert({ ...bridge, id, externalChatId: id });

  expect(store.setStatus('a', 'connecting', undefined, 2)).toBeUndefined();
  expect(store.setStatus('a', 'connecting', 'Slow.', 3)).toMatchObject({ error: 'Slow.', updatedAt: 3 });
  store.setCursor(['a', 'b'], '7');
  expect(store.list().map(({ id, cursor }) => id + cursor)).toEqual(['a7', 'b7']);

  expect(store.setOwner('b', { userId: '9', name: '', linkedAt: 4 }, 5)!.owner).toEqual({
    name: 'Telegram user',
    linkedAt: 4,
  });
  store.setOwner('b', undefined, 6);
  store.setExternalChatId('b', 'moved', 7);
  store.remove('a');
  const left = { ...bridge, id: 'b', externalChatId: 'moved', cursor: '7', updatedAt: 7 };
  expect(store.list(companyRoomId)).toEqual([left]);
});
