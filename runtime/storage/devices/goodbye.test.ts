import { expect, test, vi } from 'vitest';
import { sendBye } from './goodbye.ts';

test('a link that fails keeps the goodbye from no other', async () => {
  const closed = () => {
    throw new Error('closed');
  };
  const call = vi.fn().mockRejectedValue(new Error('timed out'));
  await sendBye([{ call: closed }, { call }], 'update');
  expect(call).toHaveBeenCalledWith('device.bye', { reason: 'update' }, { timeoutMs: 1500 });
});
