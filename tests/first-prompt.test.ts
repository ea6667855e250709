import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { talkToModel } from './support/talk-to-model.ts';

test('after the first run the Manager reads the prompt that its page shows, and its first answer brings the cards', async () => {
  const { runtime, model, agentId, say, lines, runsAre } = await talkToModel();
  await runtime.call('settings.update', { profile: { name: 'Ada' } });
  await runtime.call('onboarding.start');
  model.reply([{ tool: 'ui.help', args: { topic: 'table' } }], 'Here it is.', 'You are welcome.');
  await say('Make me a table');
  await runsAre('done');
  await say('Thanks');
  await runsAre('done', 'done');

  const said = (await lines()).slice(2).map(({ body }) => (body.includes('```ui') ? 'cards' : body));
  expect(said).toEqual(['Make me a table', 'Here it is.', 'cards', 'Thanks', 'You are welcome.']);

  const { parts, values, lastPrompt } = await runtime.call('agents.prompt', { agentId });
  const shown = parts.map(({ text }) => text).join('\n\n');
  expect([parts[0]?.title, values.user_name]).toEqual(['Who I am', 'Ada']);
  expect(model.requests.map(({ system }) => system)).toEqual([shown, shown, shown]);
  expect(readFileSync(lastPrompt!, 'utf8')).toContain(shown);
  expect(runtime.problems()).toEqual([]);
});
