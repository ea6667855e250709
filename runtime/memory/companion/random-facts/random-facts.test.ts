import { readFileSync, utimesSync } from 'node:fs';
import { expect, test } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { dayMs, hourMs, minuteMs } from '../../../../common/time/durations.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { randomNumbers } from '../../../../tests/support/random-numbers.ts';
import { timeForRuns } from '../../../../tests/support/time-for-runs.ts';
import { notePath } from '../../../storage/memory-paths.ts';
import { forgetEverywhere, forgetForAgent } from '../../knowledge/forget-everywhere.ts';
import { rememberingCompany } from '../../memory.test-support.ts';
import { saidBy } from '../../words/said-by.ts';
import { playCompanion } from '../companion.test-support.ts';
import { fromMyMemorySection } from '../hints.ts';
import { honestMind, type Subject, sentence, subjects, titleOf, valuesIn } from './honest-mind.test-support.ts';

// For a long run: RUNS=200 FIRST_RUN=100 npx vitest run --project modules runtime/memory/companion/random-facts
const [count, first] = [Number(process.env.RUNS ?? 3), Number(process.env.FIRST_RUN ?? 1)];
const seeds = Array.from({ length: count }, (_, at) => first + at);
const steps = 40;

/** Weeks in which facts are told, changed, deleted and asked for, in several chats and to several agents. */
async function playWeeks(seed: number): Promise<void> {
  const random = randomNumbers(seed);
  const pick = <T>(from: readonly T[]) => from[random(from.length)]!;
  const { services, knowledge, mara, ben, ann, chat, say, byHand, fileOf } = await rememberingCompany();
  const rooms = [
    { agentId: mara, chatId: chat([mara]) },
    { agentId: ben, chatId: chat([ben]) },
    { agentId: mara, chatId: chat([mara, ben], { people: [ann] }) },
  ];
  const shared = rooms[2]!;
  let played = playCompanion(services);
  const mind = honestMind(random);
  const log: string[] = [];
  /** What the owner said last, and Ann. */
  const truth = { owner: new Map<Subject, string>(), Ann: new Map<Subject, string>() };
  const deleted = new Set<string>();
  let values = 0;
  const newValue = () => `v${++values}x`;
  const sinceWhen = (value = '') => Number(/\d+/.exec(value)?.[0] ?? 0);

  const markRead = (chatId: string) => {
    for (const id of [mara, ben]) services.chats.markRead(chatId, id, Number.MAX_SAFE_INTEGER);
  };
  const look = async ({ agentId, chatId }: (typeof rooms)[number], said: string) => {
    say(chatId, said);
    played.answer(mind);
    const agent = services.agents.require(agentId);
    await played.subconscious.beforeTurn({ agent, thread: 'main', conversationId: chatId, said, woke: '' });
    services.clock.advance(minuteMs);
    say(chatId, 'Noted.', { authorId: agentId, authorKind: 'agent' });
    markRead(chatId);
    return fromMyMemorySection(services, agentId, 'main');
  };

  const play = {
    async told() {
      const [subject, value] = [pick(subjects), newValue()];
      truth.owner.set(subject, value);
      await look(pick(rooms), sentence(subject, value));
      return sentence(subject, value);
    },
    async heardFromAnn() {
      const [subject, value] = [pick(subjects), newValue()];
      truth.Ann.set(subject, value);
      say(shared.chatId, sentence(subject, value), { authorId: ann });
      await look(shared, 'Did you hear that?');
      return sentence(subject, value);
    },
    /** In a turn of another agent, whose companion does not hear it. */
    async notedByAnAgent() {
      const [subject, value, { agentId, chatId }] = [pick(subjects), newValue(), pick(rooms)];
      const text = sentence(subject, value);
      truth.owner.set(subject, value);
      say(chatId, text);
      services.clock.advance(minuteMs);
      const folder = subject.includes(' of ') ? 'company/people' : 'company';
      const call = toolsOf(services, agentId, { conversationId: chatId });
      await call('memory.write', { folder, title: titleOf(subject), description: 'What it is', text });
      markRead(chatId);
      return text;
    },
    /** By the owner's own editor, a command or a coding agent. */
    async writtenAsFile() {
      const [subject, value] = [pick(subjects), newValue()];
      const notes = (await knowledge.list()).filter(
        ({ title, source }) => title === titleOf(subject) && !saidBy(source),
      );
      const folder = subject.includes(' of ') ? 'company/people' : 'company';
      const path = notes[0] ? notePath(notes[0].id) : `${folder}/${values}.md`;
      const old = notes[0] ? readFileSync(fileOf(path), 'utf8') : '';
      const text = sentence(subject, value);
      truth.owner.set(subject, value);
      byHand(path, `${/^---.*?\n---\n/s.exec(old)?.[0] ?? `# ${titleOf(subject)}`}\n${text}\n`);
      utimesSync(fileOf(path), services.clock.now() / 1000, services.clock.now() / 1000);
      services.clock.advance(minuteMs);
      return `${path} ${text}`;
    },
    async deleted() {
      const subject = pick(subjects);
      const notes = (await knowledge.list()).filter(({ title }) => title === titleOf(subject));
      for (const { id } of notes) {
        if (random(2)) await forgetEverywhere(services, id, humanId);
        else await forgetForAgent(services, notePath(id));
      }
      for (const known of Object.values(truth)) {
        if (notes.length > 0 && known.has(subject)) deleted.add(known.get(subject)!);
        if (notes.length > 0) known.delete(subject);
      }
      services.clock.advance(minuteMs);
      return `${subject}: ${notes.length}`;
    },
    async asked() {
      const [subject, room] = [pick(subjects), pick(rooms)];
      const shown = (await look(room, `What is the ${subject}?`)).split('\n');
      const shownAs = (isAnns: boolean) =>
        shown.filter((line) => line.includes('said by Ann') === isAnns).flatMap(valuesIn);
      const [anns, owners] = [shownAs(true), shownAs(false)];
      const why = [`run ${seed}`, ...log, `asked for ${subject}`, ...shown, played.asked.at(-1)?.prompt].join('\n');
      expect(owners, why).toEqual([truth.owner.get(subject)].filter(Boolean));
      const hers = truth.Ann.get(subject);
      // The owner may have put it right since.
      const isLast = hers && sinceWhen(hers) > sinceWhen(truth.owner.get(subject));
      if (isLast || anns.length > 0) expect(anns, why).toEqual([hers]);
      return `${subject}: ${shown.join(' ')}`;
    },
    async restarted() {
      played.subconscious.minds.close();
      played = playCompanion(services);
      return '';
    },
    async passed() {
      services.clock.advance(pick([10 * minuteMs, hourMs, dayMs, 5 * dayMs]));
      return '';
    },
  };
  const ways = Object.keys(play) as (keyof typeof play)[];
  for (let step = 0; step < steps; step++) {
    const way = pick([...ways, 'told', 'asked', 'asked'] as const);
    log.push(`${way} ${await play[way]()}`);
    const held = (await knowledge.list()).flatMap(({ body }) => valuesIn(body)).filter((value) => deleted.has(value));
    expect(held, [`run ${seed}`, ...log].join('\n')).toEqual([]);
  }
}

test.each(seeds)(
  'whatever is told, changed and deleted over weeks, what is handed on was said last, and what was deleted stays so: game %i',
  playWeeks,
  timeForRuns(1),
);
