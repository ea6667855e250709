import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { attachmentOf } from '../../../common/records/message.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { databaseFile } from '../../storage/data-paths.ts';
import { sample } from '../samples.test-support.ts';
import { attachmentsFromRefs } from './agent-attachments.ts';
import { rewriteFileBlocks } from './rewrite-file-blocks.ts';

const fence = (...blocks: object[]) => `\`\`\`ui\n${blocks.map((block) => JSON.stringify(block)).join('\n')}\n\`\`\``;

test("an agent's blocks get the files of the workspace and of its chats, and notes on all others", async () => {
  const { services, ben, ida, chat, say } = await testCompany();
  const { workspace, data } = services.paths;
  writeFileSync(join(workspace, 'a.png'), sample('picture.png'));
  symlinkSync(databaseFile({ data }), join(workspace, 'link'));
  const post = async (text: string, ...agents: string[]) => {
    const file = await services.files.put(Buffer.from(text));
    for (const agent of agents) say(chat([agent]), '', { attachments: [attachmentOf(file)] });
    return file.id;
  };
  const [id, shared, hidden] = [
    sha256Hex(sample('picture.png')),
    await post('shared', ida, ben),
    await post('hers', ida),
  ];
  const tabs = (image: string) => ({
    type: 'tabs',
    tabs: [
      { label: 'A', blocks: [{ type: 'cards', items: [{ title: 'B', image }] }] },
      { label: 'C', text: 'D' },
    ],
  });
  const line = (first: object[], second: object[]) =>
    `Here:\n${fence(...first)}\n\`\`\`app\n<p>\n\`\`\`\n${fence(...second)}\nDone`;
  const refused = ['link', '../ostrel.db', '.', services.files.path(hidden)].map((path) => ({ type: 'file', path }));

  const body = line(
    [{ type: 'file', path: 'a.png' }, { type: 'media', src: 'a.png' }, tabs('a.png')],
    [{ type: 'file', fileId: shared }, { type: 'file', fileId: hidden }, ...refused],
  );
  const rewritten = await rewriteFileBlocks(services, { body, agentId: ben });
  expect(rewritten.body).toBe(
    line(
      [
        { type: 'file', path: join(workspace, 'a.png'), fileId: id },
        { type: 'media', src: 'a.png', fileId: id, kind: 'image' },
        tabs(id),
      ],
      [{ type: 'file', fileId: shared }, { type: 'file' }, ...refused],
    ),
  );
  expect(rewritten.notes.map((note) => /block (.*)\]/.exec(note)?.[1])).toEqual([
    `6: file ${hidden.slice(0, 12)}… is not available to me`,
    '7: "link" is outside the workspace',
    '8: "../ostrel.db" is outside the workspace',
    '9: "." is a folder, not a file',
    `10: file ${hidden.slice(0, 12)}… is not available to me`,
  ]);
  expect(await attachmentsFromRefs(services, ben, ['a.png', shared, hidden, 'https://a.test'])).toMatchObject({
    attachments: [{ fileId: id, width: 48 }, { fileId: shared }],
    errors: [expect.stringContaining('not available'), '"https://a.test" is neither a workspace path nor a file id.'],
  });
});

test('a message takes twenty files, even of the same content, and the agent hears which of more are left', async () => {
  const { services, ben } = await testCompany();
  const names = Array.from({ length: 22 }, (_, n) => `${n}.txt`);
  for (const name of names) writeFileSync(join(services.paths.workspace, name), 'the same');
  const { attachments, errors } = await attachmentsFromRefs(services, ben, names);
  expect(attachments.map(({ name }) => name)).toEqual(names.slice(0, 20));
  expect(errors).toEqual(['One message takes 20 files: 20.txt, 21.txt go with another.']);
});

test('a page is handed over with the pictures of the workspace that it shows', async () => {
  const { services, ben } = await testCompany();
  const { workspace, data } = services.paths;
  mkdirSync(join(workspace, 'trip'));
  writeFileSync(join(workspace, 'trip/sea.png'), sample('picture.png'));
  writeFileSync(join(data, 'closed.png'), sample('picture.png'));
  const closed = `<img src="${join(data, 'closed.png')}">`;
  writeFileSync(join(workspace, 'trip/page.html'), `<h1>Grüße</h1><img src="sea.png">${closed}`);
  const { attachments } = await attachmentsFromRefs(services, ben, ['trip/page.html']);
  expect(attachments).toMatchObject([{ name: 'page.html', mime: 'text/html' }]);
  expect(String(await services.files.read(attachments[0]?.fileId ?? ''))).toBe(
    `<h1>Grüße</h1><img src="data:image/png;base64,${sample('picture.png').toString('base64')}">${closed}`,
  );
});
