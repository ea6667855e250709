import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import type { JsonObject } from '../../common/json.ts';
import type { SplitGroupView } from '../../common/records/split.ts';
import type { ModelRequest } from '../../fakes/model-server/model-request.ts';
import type { Reply, Responder } from '../../fakes/model-server/steps.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { talkToModel } from '../support/talk-to-model.ts';

type Script = Record<string, (Reply | Responder)[]>;

const person = ['-c', 'user.name=Dana', '-c', 'user.email=dana@example.com'];

/** Who asks the model: the part by its title, else "origin". */
export function speakerOf({ input }: Pick<ModelRequest, 'input'>): string {
  return [...input.matchAll(/My part #\d+ of \d+ – (.+)/g)].at(-1)?.[1] ?? 'origin';
}

/**
 * The built runtime on a scripted model, with an agent that has the repository `site` as its home project. The test
 * writes what the agent says in its own turns ("origin") and in each part, in the order of their requests.
 */
export async function splittingCompany(...options: Parameters<typeof talkToModel>) {
  const company = await talkToModel(...options);
  const { runtime, model, agentId, page } = company;
  const site = join(runtime.data, 'workspace', 'site');
  const git = (...args: string[]) =>
    execFileSync('git', [...person, '-C', site, ...args], { encoding: 'utf8', stdio: 'pipe' }).trim();
  mkdirSync(site, { recursive: true });
  writeFileSync(join(site, 'index.txt'), 'Welcome\n');
  git('init', '-q', '-b', 'main');
  git('add', '-A');
  git('commit', '-q', '-m', 'Start');
  await page.call('agents.setHome', { agentId, home: site });

  const script: Script = {};
  model.respond = (request) => {
    const next = script[speakerOf(request)]?.shift() ?? 'Nothing more.';
    return typeof next === 'function' ? next(request) : next;
  };
  return {
    ...company,
    site,
    git,
    fileIn: (name: string) => readFileSync(join(site, name), 'utf8'),
    /** Adds to what each of them will say. */
    play(more: Script) {
      for (const [who, replies] of Object.entries(more)) (script[who] ??= []).push(...replies);
    },
    group: () => newestGroup(runtime),
    requestsOf: (who: string) => model.requests.filter((request) => speakerOf(request) === who),
  };
}

/** The newest group, and its states as "running: done queued". */
export async function newestGroup(runtime: RuntimeProcess): Promise<SplitGroupView & { states: string }> {
  const [group] = await runtime.call('splits.list', { limit: 1 });
  if (!group) throw new Error('Nothing was split.');
  return { ...group, states: `${group.status}: ${group.splits.map(({ status }) => status).join(' ')}` };
}

export function splitCall(parts: (string | JsonObject)[], more: JsonObject = {}) {
  const whole = parts.map((part) => ({
    brief: 'Do it well.',
    needs: 'check',
    ...(typeof part === 'string' ? { title: part } : part),
  }));
  return through('agents.split', { goal: 'The site', parts: whole, ...more });
}

/** The way to a tool that the agent is not shown whole. */
export function through(name: string, args: JsonObject) {
  return { tool: 'tools.call', args: { name, args } };
}

export async function hasStates(runtime: RuntimeProcess, states: string): Promise<void> {
  await expect.poll(async () => (await newestGroup(runtime)).states, { timeout: 40_000 }).toBe(states);
}
