import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { humanId } from '../../common/ids.ts';
import type { JsonObject } from '../../common/json.ts';
import { minuteMs } from '../../common/time/durations.ts';
import { randomNumbers } from '../../tests/support/random-numbers.ts';
import { settled, testTurns } from '../../tests/support/test-turns.ts';
import { timeForRuns } from '../../tests/support/time-for-runs.ts';
import type { EngineRequest } from '../engines/contract/engine-request.ts';
import { agentFiles, agentFolderPath } from '../storage/agent-folder.ts';

// For a long run: RUNS=2000 FIRST_RUN=1000 npx vitest run --project modules runtime/turns/random-deletions
const [count, first] = [Number(process.env.RUNS ?? 12), Number(process.env.FIRST_RUN ?? 1)];

interface Queued {
  runId: string;
  text: string;
  taken?(): void;
}

async function playDeletions(seed: number): Promise<void> {
  const random = randomNumbers(seed);
  const keepsSessions = seed % 2 === 0;
  /** A coding agent's program keeps what it was handed. */
  const recalls = !keepsSessions;
  const log: string[] = [];
  const trouble = (what: string) => `${what} – seed ${seed}:\n${log.join('\n')}`;
  /** The words of each line, by its id. All other texts have none of them. */
  const words = new Map<string, string[]>();
  const gone = new Set<string>();
  const sessions = new Map<string, string>();
  const queued: Queued[] = [];
  let wordCount = 0;
  const newWord = () => `word${++wordCount}x`;
  const read = (what: string, text: string) => {
    const found = [...gone].filter((word) => text.includes(word));
    if (found.length === 0) return;
    const places = found.map((word) => {
      const at = text.indexOf(word);
      return `${word}: …${text.slice(Math.max(0, at - 300), at + 100)}…`;
    });
    expect.fail(trouble(`A deleted line is read ${what}: ${places.join('\n')}\n`));
  };

  const company = await testTurns({
    engine: {
      caps: { dynamicTools: true, sessions: keepsSessions },
      steerConfirms: true,
      async steer(runId, text, taken) {
        queued.push({ runId, text, taken });
        return true;
      },
      recall: recalls
        ? (taken) => {
            const at = queued.findIndex((each) => each.taken === taken);
            return at >= 0 && queued.splice(at, 1).length > 0;
          }
        : undefined,
    },
  });
  const { services, chat, say, attempts, pass, crash, ben, ida } = company;
  const { chats } = services;
  const rooms = [chat([ben, ida]), chat([ben]), chat([ben, ida, company.mara])];
  const known = new Set<EngineRequest>();
  const pick = <T>(from: readonly T[]) => from[random(from.length)];
  const lines = () => rooms.flatMap((room) => chats.messages(room, { limit: 100 })).filter(({ id }) => words.has(id));

  /** Looks at the requests that have begun since the last step. */
  const look = () => {
    for (const attempt of attempts) {
      if (known.has(attempt)) continue;
      known.add(attempt);
      const past = attempt.session ? (sessions.get(attempt.session.ref) ?? '') : '';
      const { system, history, input } = attempt;
      const text = [past, system.stable, system.volatile, JSON.stringify(history), JSON.stringify(input)].join('\n');
      read(`by ${services.agents.get(attempt.agentId)?.name} in a new turn`, text);
      sessions.set(attempt.runId, text);
    }
    for (const { id } of services.agents.list()) {
      for (const name of [agentFiles.lastPrompt, agentFiles.lastRun]) {
        const file = join(agentFolderPath(services.paths.data, id), name);
        if (existsSync(file)) read(`in ${name}`, readFileSync(file, 'utf8'));
      }
    }
  };
  const end = async (text: string) => {
    const attempt = attempts.shift();
    if (!attempt) return;
    const ref = `${attempt.session?.ref ?? 's'}-${attempt.runId}`;
    sessions.set(ref, `${sessions.get(attempt.runId)}\n${text}`);
    await attempt.end({ text, ...(keepsSessions && { session: { ref, generation: 1 } }) });
  };
  const callTool = async (name: string, args: JsonObject) => {
    const [attempt] = attempts;
    if (!attempt) return;
    const callId = `c${random(1_000_000)}`;
    attempt.onEvent({ type: 'tool_start', callId, name, args, own: false });
    const result = await attempt.callTool(name, args, callId);
    attempt.onEvent({ type: 'tool_end', callId, ok: !result.isError, summary: 'read' });
    const output = JSON.stringify(result.content);
    read(`by ${name}`, output);
    sessions.set(attempt.runId, `${sessions.get(attempt.runId)}\n${output}`);
  };

  const pastItems = () => services.ledger.items(attempts[0]?.agentId ?? ben, 'main');

  const sayIn = (room: string) => {
    const word = newWord();
    const replyTo = random(3) === 0 ? pick(lines().filter((line) => line.conversationId === room))?.id : undefined;
    words.set(say(room, `Please think of ${word} today.`, { replyTo }).id, [word]);
  };

  const steps: Record<string, () => unknown> = {
    say: () => sayIn(pick(rooms) ?? ''),
    edit() {
      const line = pick(lines().filter(({ authorId }) => authorId === humanId));
      if (!line) return;
      const word = newWord();
      words.get(line.id)?.push(word);
      chats.edit(line.id, `I meant ${word}.`, humanId);
    },
    delete() {
      const line = pick(lines());
      if (!line) return;
      for (const word of words.get(line.id) ?? []) gone.add(word);
      chats.removeMessage(line.id, humanId);
    },
    async answer() {
      const runId = attempts[0]?.runId;
      const word = newWord();
      await end(`I thought of ${word}.`);
      const answer = rooms.flatMap((room) => chats.messages(room)).find((line) => line.body.includes(word));
      if (answer && runId) words.set(answer.id, [word]);
    },
    readChat: () => callTool('chat.read', { chatId: pick(rooms) ?? '' }),
    /** A block or a message is held when somebody wrote meanwhile, and the agent is told what. */
    async block() {
      const room = services.runs.get(attempts[0]?.runId ?? '')?.conversationId;
      if (!room || !rooms.includes(room)) return;
      sayIn(room);
      attempts[0]?.onEvent({ type: 'text', delta: `<chat to="${room}">Point ${++wordCount}.</chat>` });
      await settled();
      if (random(2) === 0) steps.takeQueued?.();
    },
    send() {
      const room = pick(rooms) ?? '';
      sayIn(room);
      return callTool('chat.send', { to: room, text: `Point ${++wordCount}.` });
    },
    listContext: () => callTool('context.list', {}),
    restoreContext: () => callTool('context.restore', { ids: [pick(pastItems())?.itemId ?? 'm1'], from: random(30) }),
    foldContext() {
      const item = pick(pastItems());
      const [word] = /word\d+x/.exec(item?.title ?? '') ?? [];
      return word && callTool('context.fold', { condense: [{ id: item?.itemId ?? '', text: `On ${word}` }] });
    },
    search: () => callTool('chat.search', { query: pick(['think', 'meant', 'thought']) ?? '' }),
    takeQueued() {
      const runId = queued[0]?.runId;
      for (const line of queued.splice(0)) {
        // A program that was stopped reads nothing more.
        if (line.runId !== runId || !attempts.some((one) => one.runId === runId && !one.signal.aborted)) continue;
        if (recalls) read('from the queue', line.text);
        sessions.set(runId, `${sessions.get(runId)}\n${line.text}`);
        line.taken?.();
      }
    },
    leave() {
      const room = pick(rooms);
      if (room) chats.setMembers(room, { remove: [pick([ben, ida]) ?? ben] }, humanId);
    },
    join() {
      const room = pick(rooms);
      if (room) chats.setMembers(room, { add: [ben, ida] }, humanId);
    },
    deleteChat() {
      if (random(3) > 0) return;
      const room = pick(rooms);
      if (!room) return;
      for (const line of lines())
        if (line.conversationId === room) for (const word of words.get(line.id) ?? []) gone.add(word);
      chats.remove(room);
      rooms.splice(rooms.indexOf(room), 1, chat([ben, ida]));
    },
    crash: () => random(3) === 0 && crash(),
    async killedWhileDeleting() {
      const never = new Promise<void>(() => {});
      const cut = [
        vi.spyOn(services.ledger, 'forgetLine').mockReturnValue(),
        vi.spyOn(services.ledger, 'forgetChat').mockReturnValue(),
        vi.spyOn(services.ledger, 'forgotten').mockReturnValue(never),
      ];
      steps[pick(['delete', 'deleteChat']) ?? '']?.();
      for (const spy of cut) spy.mockRestore();
      await crash();
    },
    pass: () => pass(random(10) * minuteMs),
  };
  const often = ['say', 'say', 'say', 'answer', 'answer', 'readChat', 'takeQueued', 'delete', ...Object.keys(steps)];
  for (let n = 0; n < 60; n++) {
    const name = pick(often) ?? '';
    log.push(name);
    await steps[name]?.();
    await settled();
    look();
  }
}

test(
  'a deleted line reaches no model any more, by no way',
  async () => {
    for (let seed = first; seed < first + count; seed++) await playDeletions(seed);
  },
  timeForRuns(count),
);
