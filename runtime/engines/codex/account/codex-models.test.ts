import { expect, test } from 'vitest';
import { CodexModels } from './codex-models.ts';

test('the list ends after 200 models, and a turn gets the effort in the word of Codex', async () => {
  const supportedReasoningEfforts = ['minimal', 'high', 'ultra'].map((reasoningEffort) => ({ reasoningEffort }));
  let pages = 0;
  const request = async () => {
    const entry = (n: number) => ({ model: `m${pages}-${n}`, hidden: n === 0, supportedReasoningEfforts });
    return { data: Array.from({ length: 100 }, (_, n) => entry(n)), nextCursor: `page${++pages}` };
  };
  const models = new CodexModels();
  const listed = await models.list({ request });
  expect(listed).toHaveLength(198);
  expect(listed[0]).toEqual({ model: 'm0-1', name: 'm0-1', efforts: ['low', 'high'], vision: true, hidden: false });
  expect([models.effortFor('m0-1', 'medium'), models.effortFor('unlisted', 'max')]).toEqual(['minimal', 'xhigh']);
});
