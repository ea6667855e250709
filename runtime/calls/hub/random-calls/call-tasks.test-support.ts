import type { AgentTurn } from './three-pcs.test-support.ts';

export const names = ['Mara', 'Ben', 'Ida'] as const;
export type Name = (typeof names)[number];

/** Who is asked for what. */
const asked = /(Mara|Ben|Ida), do (\d+)\./g;
/** The same where a call tells an agent what was said. The list of its chats quotes the newest lines of each, too. */
const told = /^[^:\n]+: "(?:Mara|Ben|Ida), do (\d+)\./gm;
/** What a voice takes for leave to go on. All whose work was stopped read it. */
const goAhead = /passes on: "do (\d+)/g;
/** What an agent is told to do: by a voice, or at the end of a call. */
const order = /read: do (\d+)|act on: does ([\d ]+)/g;

interface Asked {
  by: Name;
  messageId: string;
  /** The agents that were there to hear it. */
  there: Set<Name>;
  isHeard?: boolean;
}

/** The model of a call's voice: it answers whoever is asked, and hands the task on. After the call it says what is left. */
export function voiceAnswer(text: string): string {
  if (!text.includes('The call has ended. Nothing')) {
    const said = text.slice(text.search(/^.* said: /m));
    const parts = Array.from(
      said.matchAll(asked),
      ([, name, task]) => `<as name="${name}">Yes, ${task} it is. <main next>do ${task}</main>`,
    );
    return parts.join(' ') || '<silent/>';
  }
  const have = /Every line reached these .*: ([^:]*)\.$/m.exec(text)?.[1] ?? '';
  const isLeft = (task?: string) => !text.includes(`"Yes, ${task} it is.`) && !text.includes(`Did ${task}.`);
  const verdicts = names.map((name) => {
    const left = [...text.matchAll(asked)].flatMap(([, who, task]) => (who === name && isLeft(task) ? task : []));
    return `${name}: ${left.length > 0 && !have.includes(name) ? `yes – does ${[...new Set(left)].join(' ')}` : 'no'}`;
  });
  return [...verdicts, 'Summary: Things to do.'].join('\n');
}

/** What agents are asked for in one call, as in "Ben, do 7.", and what becomes of it. */
export class CallTasks {
  readonly #all = new Map<string, Asked>();
  readonly #turns: { turn: AgentTurn; isDone: boolean }[] = [];

  /** Gives what the agent says. */
  turnEnded(turn: AgentTurn, isDone: boolean): string {
    this.#turns.push({ turn, isDone });
    return [...ordersIn(newsOf(turn)).map((task) => `Did ${task}.`), '<idle/>'].join(' ');
  }

  /** All work is stopped: what had failed is not tried again either. */
  giveUp(): void {
    const last = new Map(this.#turns.map((one) => [one.turn.agentId, one]));
    for (const { turn, isDone } of last.values()) if (!isDone) turn.isGivenUp = true;
  }

  add(task: string, by: Name, messageId: string): void {
    this.#all.set(task, { by, messageId, there: new Set() });
  }

  /** Whoever is there before the PC that holds the call has the line may hear it. The one that takes it over may lack it. */
  look(there: readonly Name[], has: (messageId: string) => boolean): void {
    for (const one of this.#all.values()) {
      const wasHeard = one.isHeard;
      one.isHeard = has(one.messageId);
      if (!wasHeard || !one.isHeard) for (const name of there) one.there.add(name);
    }
  }

  faults(nameOf: (agentId: string) => Name, isExcused: (by: Name) => boolean): string[] {
    const done: string[] = [];
    const read = new Set<string>();
    const faults: string[] = [];
    /** By agent: what it was at when it was stopped. */
    const stopped = new Map<Name, string[]>();
    for (const { turn, isDone } of this.#turns) {
      const name = nameOf(turn.agentId);
      const news = newsOf(turn);
      const left = news.includes('My voice stopped me') ? (stopped.get(name) ?? []) : [];
      const tasks = [...new Set([...left, ...ordersIn(news)])];
      // Work that failed once it went on may wait while the agent does something else.
      const open = (stopped.get(name) ?? []).filter((task) => !tasks.includes(task));
      stopped.set(name, isDone ? open : [...open, ...tasks]);
      if (isDone) done.push(...tasks);
      const isOver = isDone || turn.isGivenUp;
      // Cut off or stopped, it goes on with what its own record shows.
      const goesOn = /I continue where I stopped|My voice stopped me/.test(news);
      const toSeeTo = goesOn ? turn.given.join('\n') : news;
      for (const [, who, task = ''] of isOver ? toSeeTo.matchAll(asked) : []) if (who === name) read.add(task);
      for (const [, task = ''] of isOver ? news.matchAll(goAhead) : []) read.add(task);
      for (const task of turn.isGivenUp ? tasks : []) read.add(task);
      for (const [, task = ''] of `${turn.prompt}\n${news}`.matchAll(told))
        if (this.#all.get(task)?.there.has(name) === false) faults.push(`${name} reads ${task} without being there`);
    }
    // A voice may have given it to another agent, who has left since.
    for (const [name, tasks] of stopped) for (const task of isExcused(name) ? tasks : []) read.add(task);
    for (const [task, { by }] of this.#all) {
      const times = done.filter((one) => one === task).length;
      if (times > 1) faults.push(`${task} is done ${times} times`);
      if (times === 0 && !read.has(task) && !isExcused(by)) faults.push(`${by} never does ${task}, and nobody says so`);
    }
    return faults;
  }
}

/** What is new for the agent: its own record may stand before it. */
function newsOf({ given }: AgentTurn): string {
  return given.join('\n').replace(/^My context so far .*\nWhat is new:\n/s, '');
}

function ordersIn(news: string): string[] {
  const tasks = [...news.matchAll(order)].flatMap(([, one, many = '']) => one ?? many.trim().split(' '));
  const isOver = (task: string) => (/^I have seen to this .*/m.exec(news)?.[0] ?? '').includes(`do ${task}.`);
  return [...new Set(tasks)].filter((task) => !isOver(task));
}
