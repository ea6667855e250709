import { utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { companyOfNamesakes } from '../../tests/support/namesakes.ts';

test('the name of a file leads to the one that the turn has written', async () => {
  const { services, ben, chat } = await companyOfNamesakes();
  const [old, ofMeyer, ofWeber] = ['.', 'Meyer', 'Weber'].map((folder) =>
    join(services.paths.workspace, folder, 'Offer.md'),
  );
  writeFileSync(old!, 'old');
  utimesSync(old!, 1, 1);
  const room = chat([ben]);
  const call = toolsOf(services, ben, { conversationId: room });
  const says = (body: string) => services.chats.postAgentMessage(room, ben, call.turn.runId, { body }).body;
  const ready = 'Offer.md is ready';

  expect(says(ready)).toContain(`<${old}>`);
  await call('files.write', { path: 'Weber/Offer.md', content: 'new' });
  expect(says(ready)).toContain(`<${ofWeber}>`);
  expect(says('[It](Offer.md) is ready')).toContain(`(${ofWeber})`);
  writeFileSync(ofMeyer!, 'new');
  await call('files.read', { path: 'Meyer/Offer.md' });
  expect(says(ready)).toBe(ready);
});
