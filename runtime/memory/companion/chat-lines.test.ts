import { expect, test } from 'vitest';
import { testCompany } from '../../../tests/support/test-company.ts';
import { withoutPicked } from './chat-lines.ts';

test('what a model was picked for is left out with its answers, until the person picks none or lets another in', async () => {
  const { services, chat, say, ben } = await testCompany();
  const room = chat([ben]);
  const answer = (body: string) => say(room, body, { authorId: ben });
  say(room, 'Hello');
  say(room, 'A secret', { model: 'near' });
  answer('Its answer');
  const freed = say(room, 'A freed one', { model: 'near' });
  services.chats.messageStore.update({ ...freed, meta: { modelHint: { modelId: 'near', free: true } } });
  answer('Known');
  say(room, 'Thanks');
  const bodies = withoutPicked(services.chats.messages(room)).map(({ body }) => body);
  expect(bodies).toEqual(['Hello', 'A freed one', 'Known', 'Thanks']);
});
