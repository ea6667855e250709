import { expect, test } from 'vitest';
import { sample } from '../../runtime/media/samples.test-support.ts';
import { talkToModel } from '../support/talk-to-model.ts';

test.each([
  ['goes to a model that can look at it', ['gpt-5', 'o3-mini'], 'gpt-5', true],
  ['holds nothing up where none can', ['o3-mini'], 'o3-mini', false],
])('a picture %s', async (_, models, answering, shown) => {
  const { runtime, model, say, runsAre, agentId, accountId } = await talkToModel('chat', { server: { models } });
  await runtime.call('agents.update', { id: agentId, patch: { modelPolicy: { pin: `${accountId}:o3-mini` } } });
  await say('Hello');
  await runsAre('done');
  const dataBase64 = sample('picture.png').toString('base64');
  const { id: fileId } = await runtime.call('files.upload', { name: 'a.png', dataBase64 });
  await say('What is this?', { attachments: [{ fileId }] });
  await runsAre('done', 'done');
  expect(model.requests.map(({ body }) => body.model)).toEqual(['o3-mini', answering]);
  expect(JSON.stringify(model.requests[1]?.body).includes(dataBase64)).toBe(shown);
});
