import { expect, test } from 'vitest';
import { callingCompany, connection } from '../log/calls.test-support.ts';

test.each([[[]], [['halt']]])('with the stop words %j, a word still stops the call', async (stopWords) => {
  const { services, calls, chatId, seat } = await callingCompany();
  services.settings.update({ calls: { stopWords } });
  const { hub } = services.calls.live;
  const call = hub.need(calls.start(chatId, seat('pc'), connection().signal));
  hub.heard(call, stopWords.includes('halt') ? 'Halt!' : 'Stop!', 'person-mic');
  expect(call.isSilenced).toBe(true);
});
