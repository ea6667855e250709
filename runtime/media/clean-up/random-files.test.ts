import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { attachmentOf } from '../../../common/records/message.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { writeFiles } from '../../../tests/support/folder-files.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { timeForRuns } from '../../../tests/support/time-for-runs.ts';
import { writeChatNotes } from '../../storage/chats/chat-notes.ts';
import { runAgain } from '../../tasks/work/structure/run-again.ts';

// For a long run: RUNS=2000 FIRST_RUN=1000 npx vitest run --project modules runtime/media/clean-up/random-files
const [count, first] = [Number(process.env.RUNS ?? 10), Number(process.env.FIRST_RUN ?? 1)];

async function playFiles(seed: number): Promise<void> {
  const random = randomNumbers(seed);
  const company = await testCompany();
  const { services, chat, say, ben, ida } = company;
  const { chats, files, clock, tasks, agents, media, paths } = services;
  media.start();
  const log: string[] = [];
  const trouble = (what: string) => `${what} – seed ${seed}:\n${log.join('\n')}`;
  /** What each place names at present. */
  const places = new Map<string, string[]>();
  const all: string[] = [];
  const rooms = [chat([ben]), chat([ben, ida])];
  const pick = <T>(from: readonly T[]) => from[random(from.length)];
  const room = () => pick(rooms) ?? '';
  const placesOf = (kind: string) => [...places.keys()].filter((place) => place.startsWith(kind));

  const knownFile = () => pick(all.filter((id) => files.get(id)));

  /** Most often a new one, else one that is there. */
  async function anyFile() {
    const known = random(3) === 0 ? knownFile() : undefined;
    const file = files.get(known ?? '') ?? (await files.put(Buffer.from(`${seed}: ${all.length}`), 'a.txt'));
    if (!all.includes(file.id)) all.push(file.id);
    return file;
  }

  const steps: Record<string, () => unknown> = {
    async say() {
      const file = await anyFile();
      places.set(`line ${say(room(), '', { attachments: [attachmentOf(file)] }).id}`, [file.id]);
    },
    async mention() {
      const { id } = await anyFile();
      places.set(`line ${say(room(), `See media:${id}`).id}`, [id]);
    },
    async edit() {
      const place = pick(placesOf('line'));
      const line = chats.message(place?.slice(5) ?? '');
      if (!place || !line) return;
      const { id } = await anyFile();
      chats.edit(line.id, `Now see media:${id}`, humanId);
      places.set(place, [...line.attachments.map(({ fileId }) => fileId), id]);
    },
    deleteLine() {
      const place = pick(placesOf('line'));
      if (!place) return;
      chats.removeMessage(place.slice(5), humanId);
      places.delete(place);
    },
    async draft() {
      const [id, file] = [room(), await anyFile()];
      chats.saveDraft(id, '', { attachments: [attachmentOf(file)] });
      places.set(`draft ${id}`, [file.id]);
    },
    dropDraft() {
      const id = room();
      chats.saveDraft(id, '');
      places.delete(`draft ${id}`);
    },
    async sendDraft() {
      const id = room();
      const draft = chats.draft(id);
      if (!draft) return;
      // The page empties the draft, and the line may take a while.
      chats.saveDraft(id, '');
      clock.advance(random(20) * hourMs);
      await files.reclaimer.idle();
      places.delete(`draft ${id}`);
      places.set(
        `line ${say(id, '', draft).id}`,
        draft.attachments.map(({ fileId }) => fileId),
      );
    },
    async face() {
      const { id } = await anyFile();
      agents.update(ben, { avatar: { kind: 'image', value: id } });
      places.set('face', [id]);
    },
    async chatPicture() {
      const [id, file] = [room(), await anyFile()];
      chats.update(id, { settings: { image: file.id } }, humanId);
      places.set(`picture ${id}`, [file.id]);
    },
    async notes() {
      const [id, file] = [room(), await anyFile()];
      writeChatNotes(services, id, `![](/files/${file.id})`, humanId);
      places.set(`notes ${id}`, [file.id]);
    },
    async library() {
      const { id } = await anyFile();
      media.library.keep(id);
      places.set(`library ${id}`, [id]);
    },
    memory() {
      const id = knownFile();
      if (!id) return;
      writeFiles(paths.data, { 'memory/company/logo.md': `![](${id})` });
      places.set('memory', [id]);
    },
    page() {
      const id = knownFile();
      if (!id) return;
      writeFiles(paths.data, { 'pages/desk.html': `<img src="/files/${id}">` });
      places.set('page', [id]);
    },
    workspacePage() {
      const id = knownFile();
      if (!id) return;
      writeFiles(paths.workspace, { 'site/index.html': `<img src="/files/${id}">` });
      places.set('workspace', [id]);
    },
    /** Whoever chose it has closed the page before sending anything. */
    async forgottenUpload() {
      const dataBase64 = Buffer.from(`${seed}: upload ${all.length}`).toString('base64');
      all.push((await callMethod(services, 'files.upload', { name: 'a.txt', dataBase64 })).id);
    },
    async task() {
      const [file, named] = [await anyFile(), await anyFile()];
      const input = { title: 'Look at it', files: [attachmentOf(file)], notes: `See ${named.id}`, createdBy: humanId };
      const { id } = await tasks.createTo(input, humanId);
      places.set(`task ${id}`, [file.id, named.id]);
    },
    taskNotes() {
      const place = pick(placesOf('task'));
      if (!place) return;
      tasks.update(place.slice(5), { notes: 'Nothing to see' }, humanId);
      places.set(place, places.get(place)?.slice(0, 1) ?? []);
    },
    async runAgain() {
      const place = pick(placesOf('task'));
      if (!place) return;
      tasks.finish(place.slice(5), { status: 'done', summary: 'Looked' }, humanId);
      const { id } = await runAgain(services, place.slice(5), humanId);
      places.set(`task ${id}`, places.get(place) ?? []);
    },
    deleteChat() {
      const [id] = rooms.splice(random(rooms.length), 1);
      if (!id) return;
      for (const place of places.keys()) {
        const isInChat = place.endsWith(` ${id}`) || chats.message(place.slice(5))?.conversationId === id;
        if (isInChat) places.delete(place);
      }
      chats.remove(id);
      rooms.push(chat([ben, ida]));
    },
    /** Whatever goes meanwhile, the backup gets all that is there when it begins. */
    async backup() {
      const known = all.filter((id) => files.get(id));
      await files.keepAll(async () => {
        steps.deleteLine?.();
        steps.deleteChat?.();
        clock.advance(hourMs);
        files.reconcileOrphans();
        await files.reclaimer.idle();
        const lost = known.filter((id) => !existsSync(files.path(id)));
        expect(lost, trouble('No bytes go while a backup is written')).toEqual([]);
      });
    },
    pass: () => clock.advance(random(50) * hourMs),
  };

  const look = async () => {
    files.reconcileOrphans();
    await files.reclaimer.idle();
    const used = new Set([...places.values()].flat());
    const lost = [...used].filter((id) => !files.get(id) || !existsSync(files.path(id)));
    const where = lost.map((id) => [...places].find(([, ids]) => ids.includes(id))?.[0]);
    expect(where, trouble('A file in use is there')).toEqual([]);
    return used;
  };
  for (let n = 0; n < 60; n++) {
    const name = pick(Object.keys(steps)) ?? '';
    log.push(name);
    await steps[name]?.();
    await look();
  }
  for (let day = 0; day < 40; day++) {
    clock.advance(dayMs);
    await look();
  }
  const used = await look();
  const left = all.filter((id) => files.get(id) && !used.has(id));
  expect(left, trouble('A file that is no longer used goes')).toEqual([]);
}

test(
  'a file in use is there, and one that nothing uses any more goes',
  async () => {
    for (let seed = first; seed < first + count; seed++) await playFiles(seed);
  },
  timeForRuns(count),
);
