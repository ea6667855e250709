import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { attachmentOf } from '../../../common/records/message.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { dayMs, hourMs, minuteMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { writeFiles } from '../../../tests/support/folder-files.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import type { TestCompany } from '../../../tests/support/test-company.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { writeChatNotes } from '../../storage/chats/chat-notes.ts';
import { writeBody } from '../hearing/voice-notes/voice-note-transcripts.ts';
import { thumbsFolder } from '../library/thumbnails.ts';
import { mediaBlock } from '../library/tool-media.ts';
import { MediaRepo } from '../media-repo.ts';
import { sample } from '../samples.test-support.ts';
import { storeUpload } from '../store/store-upload.ts';
import { keepVisionCopy } from '../vision/vision-cache.ts';
import { usesInWords, usesOf } from './file-uses.ts';
import { useKinds } from './use-kinds.ts';
import { scanWorkspacePages } from './workspace-pages.ts';

async function withFile() {
  const company = await testCompany();
  const { files, clock } = company.services;
  const file = await files.put(Buffer.from('keep me'), 'a.txt');
  const survives = async (afterMs = minuteMs) => {
    clock.advance(afterMs);
    files.reclaim([file.id]);
    await files.reclaimer.idle();
    return [files.get(file.id) !== undefined, existsSync(files.path(file.id))];
  };
  return { ...company, file, room: company.chat([company.ben]), survives };
}

type Use = (company: TestCompany & { room: string; file: StoredFile }, id: string) => unknown;
const row =
  (table: string, cells: (id: string) => Record<string, string | number | object>): Use =>
  ({ services }, id) =>
    insertRows(services.db, table, { id: 'one', ...cells(id) });
const avatarIn =
  (table: string): Use =>
  ({ services }, id) =>
    services.db.run(`UPDATE ${table} SET avatar = ?`, [JSON.stringify({ kind: 'image', value: id })]);
const runItem =
  (status: string, data: (id: string) => object): Use =>
  ({ services: { db }, ben }, id) => {
    insertRows(db, 'runs', { id: 'run', agent_id: ben, status });
    insertRows(db, 'run_items', { id: 'item', run_id: 'run', data: data(id) });
  };
const settingsFile = ({ services }: TestCompany) => join(services.paths.data, 'settings.json');

test.each(
  Object.entries<Use>({
    'an attachment': ({ say, room, file }) => say(room, '', { attachments: [attachmentOf(file)] }),
    'a voice note that was heard': ({ services, say, room, file }, id) => {
      const line = say(room, '', { attachments: [attachmentOf(file)] });
      writeBody(services, line.id, id, { text: 'Call Ann' });
    },
    'a picture on a card': ({ say, room }, image) =>
      say(room, `\`\`\`ui\n${JSON.stringify({ type: 'cards', items: [{ title: 'A', image }] })}\n\`\`\``),
    'the end of a very long line': ({ say, room }, id) => say(room, `${'word '.repeat(12_000)}media:${id}`),
    'a block': ({ say, room }, id) => say(room, `\`\`\`ui\n{"type":"file","fileId":"${id}"}\n\`\`\``),
    'made media in its block': ({ say, room }, fileId) => say(room, mediaBlock({ fileId, kind: 'image' })),
    'a mention': ({ say, room }, id) => say(room, `See /files/${id}.`),
    'a draft': ({ services, room, file }) => services.chats.saveDraft(room, '', { attachments: [attachmentOf(file)] }),
    "a task's files": row('tasks', (fileId) => ({ files: [{ fileId }] })),
    "a task's widget": row('tasks', (fileId) => ({ widget: { fileId } })),
    "a task's result": row('tasks', (fileId) => ({ result: { fileId } })),
    "a task's notes": row('tasks', (notes) => ({ notes })),
    'a memory': row('knowledge', (body) => ({ body })),
    'a memory written by hand, with an old date': ({ services: { db, paths } }, id) => {
      writeFiles(paths.data, { 'memory/company/a.md': `![](${id})` });
      utimesSync(join(paths.data, 'memory/company/a.md'), 1, 1);
      db.run("INSERT INTO meta VALUES ('memory.blobs-scanned', '5000')");
    },
    "a chat's notes": ({ services, room }, id) => writeChatNotes(services, room, `![](/files/${id})`, 'human'),
    "an agent's text": ({ services, ben }, id) =>
      writeFiles(services.paths.data, { [`agents/${ben}/skills/logo/SKILL.md`]: `The logo is media:${id}` }),
    "a skill's text": ({ services }, id) =>
      writeFiles(services.paths.workspace, { 'skills/letter/SKILL.md': `The logo is media:${id}` }),
    "the company's text": ({ services }, id) =>
      writeFiles(services.paths.data, { 'prompts/company-how.md': `The logo is media:${id}` }),
    'a page': ({ services }, id) => writeFiles(services.paths.data, { 'pages/desk.html': `<img src="/files/${id}">` }),
    'a page that an agent made in the workspace': ({ services }, id) =>
      writeFiles(services.paths.workspace, { 'shop/site/menu.html': `<img src="/files/${id}">` }),
    'a page of a workspace whose disk was away': async ({ services: { db, paths } }, id) => {
      writeFiles(paths.workspace, { 'shop/menu.html': `<img src="/files/${id}">` });
      await scanWorkspacePages(db, paths.workspace, 1);
      db.run("UPDATE meta SET value = '9e15' WHERE key = 'workspace.blobs-scanned'");
      renameSync(paths.workspace, `${paths.workspace}-away`);
      await scanWorkspacePages(db, paths.workspace, 2);
      renameSync(`${paths.workspace}-away`, paths.workspace);
    },
    'a skill of a workspace whose disk is away': ({ services: { paths } }, id) => {
      writeFiles(paths.workspace, { 'skills/letter/SKILL.md': `The logo is media:${id}` });
      renameSync(paths.workspace, `${paths.workspace}-away`);
    },
    "an agent's avatar": avatarIn('agents'),
    "a colleague's avatar": avatarIn('people'),
    "a chat's picture": ({ chat, ben }, image) => chat([ben], { settings: { image } }),
    'the settings': (company, id) => writeFileSync(settingsFile(company), JSON.stringify({ picture: id })),
    'settings that cannot be read': (company) => {
      rmSync(settingsFile(company), { force: true });
      mkdirSync(settingsFile(company));
    },
    "feedback's screenshot": row('feedback', (id) => ({ screenshot_file_id: id })),
    "feedback's pictures": row('feedback', (id) => ({ context: { imageFileIds: [id] } })),
    'a scheduled message': row('schedules', (body) => ({ payload: { body } })),
    'a paused one': row('schedules', (body) => ({ active: 0, payload: { body, pausedBy: 'human' } })),
    'mini-app data': ({ services }, id) => services.kv.set('app_files', 'a:0', { ids: [id] }, 1),
    'a wake': row('wakes', (note) => ({ note })),
    'a running turn': runItem('running', (path) => ({ path })),
    'a kept output': runItem('done', (outputBlob) => ({ outputBlob })),
    'the library': ({ services: { db }, file }, fileId) => {
      new MediaRepo(db).insert({ ...file, fileId, kind: 'document' }, 1);
      new MediaRepo(db).describe(fileId, { tags: ['logo'] }, 1);
    },
    "a video's preview": async ({ services: { db, files } }, id) => {
      const film = await files.put(sample('film.mp4'));
      new MediaRepo(db).insert({ ...film, fileId: film.id, kind: 'video' }, 1);
      new MediaRepo(db).setPreview(film.id, id, 1);
    },
  }),
)('a file stays for %s', async (_, use) => {
  const company = await withFile();
  await use(company, company.file.id);
  expect(await company.survives()).toEqual([true, true]);
});

test('an unused file goes a minute after it was last stored', async () => {
  const { services, survives } = await withFile();
  services.clock.advance(hourMs);
  await services.files.put(Buffer.from('keep me'));
  expect(await survives(minuteMs - 1)).toEqual([true, true]);
  expect(await survives(1)).toEqual([false, false]);
  expect(services.files.reclaimer).toMatchObject({ queued: 0, armed: false });
});

test('a file that was in use once goes within a day after nothing names it any more', async () => {
  const { services, file, ben } = await withFile();
  const { agents, files, clock } = services;
  services.media.start();
  agents.update(ben, { avatar: { kind: 'image', value: file.id } });
  const stays = async () => {
    clock.advance(dayMs);
    files.reclaimer.reconcile();
    await files.reclaimer.idle();
    return existsSync(files.path(file.id));
  };
  expect(await stays()).toBe(true);
  agents.update(ben, { avatar: { kind: 'emoji', value: '🦊' } });
  expect(await stays()).toBe(false);
});

test('what a person uploaded for a line goes with the chat', async () => {
  const { services, say, chat, ben } = await testCompany();
  const room = chat([ben]);
  const { chats, clock, files } = services;
  services.media.start();
  const file = await storeUpload(services, () => files.put(Buffer.from('For the offer'), 'a.txt'));
  say(room, '', { attachments: [attachmentOf(file)] });
  chats.remove(room);
  clock.advance(minuteMs);
  files.reclaimer.reconcile();
  await files.reclaimer.idle();
  expect(existsSync(files.path(file.id))).toBe(false);
});

test('the file of a line that damage has taken stays, and that of a deleted chat goes', async () => {
  const { services, say, chat, ben } = await testCompany();
  const { chats, clock, db, files } = services;
  services.media.start();
  const [lost, deleted] = await Promise.all(
    ['a', 'b'].map((text) => storeUpload(services, () => files.put(Buffer.from(text)))),
  );
  const rooms = [lost!, deleted!].map((file) => {
    const room = chat([ben]);
    say(room, '', { attachments: [attachmentOf(file)] });
    return room;
  });
  chats.remove(rooms[1]!);
  db.run('DELETE FROM messages WHERE conversation_id = ?', [rooms[0]!]);
  new MediaRepo(db).keepWithoutLine(clock.now());
  clock.advance(40 * dayMs);
  files.reclaimer.reconcile();
  await files.reclaimer.idle();
  expect([lost!, deleted!].map(({ id }) => existsSync(files.path(id)))).toEqual([true, false]);
});

test('what was added to the library stays, though a draft and a chat with the same file go', async () => {
  const { services, file, room, chat, ida, say, survives } = await withFile();
  const { chats, media } = services;
  await callMethod(services, 'media.keep', { fileId: file.id });
  chats.saveDraft(room, '', { attachments: [attachmentOf(file)] });
  chats.saveDraft(room, '');
  expect(await survives(dayMs)).toEqual([true, true]);
  media.start();
  say(room, '', { attachments: [attachmentOf(file)] });
  chats.remove(room);
  expect(await survives(dayMs)).toEqual([true, true]);
  const next = chat([ida]);
  const line = say(next, '', { attachments: [attachmentOf(file)] });
  await survives();
  expect(media.library.get(file.id)?.conversationId).toBe(next);
  media.delete(file.id, { messageIds: [line.id] });
  expect(existsSync(services.files.path(file.id))).toBe(false);

  // The same content, attached anew, is like any other file.
  await services.files.put(Buffer.from('keep me'));
  expect(await survives(dayMs)).toEqual([false, false]);
});

test('what was added before such files were marked stays as well', async () => {
  const { services, survives } = await withFile();
  services.db.run("DELETE FROM kv WHERE ns = 'media.kept'");
  services.media.start();
  expect(await survives(dayMs)).toEqual([true, true]);
});

test('a file of a deleted chat moves to the chat that still shows it, and goes with the last one', async () => {
  const { services, file, room, chat, say, ida } = await withFile();
  const other = chat([ida]);
  for (const id of [room, other]) say(id, '', { attachments: [attachmentOf(file)] });
  expect(usesInWords(usesOf(services.db, file.id, services.paths, services.clock.now()))).toBe('2 messages');
  services.clock.advance(minuteMs);
  const afterRemoving = async (chatId: string) => {
    services.chats.remove(chatId);
    await services.files.reclaimer.idle();
    return [new MediaRepo(services.db).get(file.id)?.conversationId, existsSync(services.files.path(file.id))];
  };
  expect(await afterRemoving(room)).toEqual([other, true]);
  expect(await afterRemoving(other)).toEqual([undefined, false]);
});

test('what was said of a file in a deleted chat reaches no other agent, and keeps the file no longer', async () => {
  const { services, file, room, say, ben, ida, survives } = await withFile();
  const { db, media, chats } = services;
  say(room, '', { attachments: [attachmentOf(file)] });
  media.library.describe(file.id, { description: 'The diagnosis', tags: ['health'] }, ben);
  insertRows(db, 'tasks', { id: 'one', conversation_id: room, files: [{ fileId: file.id }] });
  chats.remove(room);
  expect(await survives()).toEqual([true, true]);
  expect(media.library.list({}, { kind: 'agent', id: ida })).toEqual([]);
  expect(JSON.stringify(media.library.openTo(file.id, ida))).not.toMatch(/diagnosis|health/);

  db.run('DELETE FROM tasks');
  expect(await survives()).toEqual([false, false]);
});

test('the thumbnail and the copy for models go with their file', async () => {
  const { services, file, survives } = await withFile();
  const copy = await keepVisionCopy(services, file.id, { data: Buffer.of(1), mime: 'image/png' });
  writeFiles(thumbsFolder(services), { [`${file.id}.jpg`]: 'small' });
  await survives();
  expect([existsSync(copy.path), readdirSync(thumbsFolder(services))]).toEqual([false, []]);
});

test('a start removes only the parts that are over an hour old', async () => {
  const { files, paths, clock } = (await withFile()).services;
  for (const minutes of [59, 61]) {
    const [path, time] = [join(paths.blobs, 'tmp', `${minutes}.part`), new Date(clock.now() - minutes * minuteMs)];
    writeFileSync(path, '');
    utimesSync(path, time, time);
  }
  files.reconcileOrphans();
  await files.reclaimer.idle();
  expect(readdirSync(join(paths.blobs, 'tmp'))).toEqual(['59.part']);
});

// Texts in which no stored file is named, of the tables that name some elsewhere, and the other tables. What is new gets its
// place here, or in `useKinds`: else the files that it names get deleted. Of lines, `file-uses.ts` knows.
const namesNone = `
kv: key
feedback: kind text author status url
team_patterns: name version source provenance created_by
agents: name space_id manager_id team mode skills model_policy permissions budget device_id status status_note
  created_by based_on voice variant person_manager_id homes look former_reports
people: name title manager_id scopes status
conversations: title space_id created_by
drafts: secret_ids draft_id
chat_notes: updated_by lines
tasks: message_id parent_id kind title status assignee_kind assignee_id created_by depends_on done_when waiting_on
  client_id assigned_by space_id source source_label
schedules: owner_id task_id kind title spec lease
run_items: run_id kind name effect_status idem_key
calendar_events: owner_id kind task_id title tz source_id external_id etag set_by state created_by meeting
media: conversation_id kind mime name description tags described_by colors preview_state
knowledge: scope scope_id kind title tags supersedes created_by embedding embedding_profile
others: meta settings spaces people_audit person_uploads members messages bridges wakes runs split_groups splits
  calendar_sources accounts models spend engine_sessions context_items context_seq files vector_files vector_chunks
  secret_groups secrets devices tokens push_subscriptions managed_paths catalog_epoch users stamp_counters sync_units
  sync_seen schedule_runs sync_marks sync_waiting`;

test('every place in the database is known to name files, or none', async () => {
  const { db } = (await testCompany()).services;
  const named = (sql: string, params: string[] = []) => db.all<{ name: string }>(sql, params).map(({ name }) => name);
  const tables = named(
    "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT GLOB 'sqlite_*' AND name NOT GLOB '*_fts*'",
  );
  const searchOf = (table: string) =>
    useKinds.flatMap(({ sql = '' }) => (new RegExp(`FROM ${table}\\b`).test(sql) ? sql : [])).join();
  const [searched, others] = [tables.filter(searchOf), tables.filter((table) => !searchOf(table))];
  const left = searched.map((table) => {
    const texts = named("SELECT name FROM pragma_table_info(?) WHERE type NOT IN ('INTEGER', 'REAL')", [table]);
    const words: readonly string[] = searchOf(table).match(/\w+/g) ?? [];
    return `${table}: ${texts.filter((name) => !words.includes(name)).join(' ')}`;
  });
  const lines = (text: string) =>
    text
      .trim()
      .replace(/\n {2}/g, ' ')
      .split('\n');
  expect([...left, `others: ${others.join(' ')}`]).toEqual(lines(namesNone));
});
