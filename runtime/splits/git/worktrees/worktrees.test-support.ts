import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect } from 'vitest';
import type { SplitGroup, SplitPart } from '../../../../common/records/split.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import { SplitStore } from '../../split-store.ts';
import { splitWorktrees } from './split-worktrees.ts';

const noConfig = { GIT_CONFIG_NOSYSTEM: '1' };
const person = ['-c', 'user.name=Dana', '-c', 'user.email=dana@example.com'];

/** Mara's company with the repository `site` in its workspace, and a split whose parts work on it. */
export async function splitRepository() {
  const { services, mara } = await testCompany({}, noConfig);
  const { workspace } = services.paths;
  const { home, env } = services.outside;
  const site = join(workspace, 'site');

  /** What the person or an agent does by hand. Gives what git prints. */
  const git = (folder: string, ...args: string[]) =>
    execFileSync('git', [...person, '-C', folder, ...args], { env, encoding: 'utf8', stdio: 'pipe' }).trim();
  const write = (folder: string, files: Record<string, string>) => {
    for (const [name, text] of Object.entries(files)) {
      mkdirSync(dirname(join(folder, name)), { recursive: true });
      writeFileSync(join(folder, name), text);
    }
  };
  const repository = (folder: string, files: Record<string, string>) => {
    mkdirSync(folder, { recursive: true });
    git(folder, 'init', '-q', '-b', 'main');
    write(folder, files);
    git(folder, 'add', '-A');
    git(folder, 'commit', '-q', '-m', 'Start');
  };
  repository(site, { 'a.txt': 'a\n', 'pages/home.txt': 'home\n', '.gitignore': '.env\n' });

  const store = new SplitStore(services.db);
  const group = {
    id: 'sgr_1',
    agentId: mara,
    parentRunId: 'run',
    thread: 'main',
    goal: 'A site',
    ultra: false,
    status: 'running',
    parts: 0,
    createdAt: 1,
    cwd: site,
  } satisfies SplitGroup;
  store.saveGroup(group);

  const stored = (part?: SplitPart) => part ?? expect.unreachable('No such part.');
  const part = (title: string) => {
    const idx = store.listSplits({ groupId: group.id }).length + 1;
    const id = `spl_abcdefg${idx}`;
    store.saveSplit({
      id,
      groupId: group.id,
      agentId: mara,
      idx,
      of: 0,
      title,
      brief: '',
      context: 'brief',
      after: [],
      worktree: true,
      status: 'running',
      attempts: 1,
      createdAt: 1,
    });
    return stored(store.getSplit(id));
  };
  const ended = ({ id }: SplitPart, status: SplitPart['status'] = 'done') => stored(store.updateSplit(id, { status }));

  return {
    services,
    mara,
    workspace,
    home,
    site,
    git,
    write,
    repository,
    group,
    part,
    ended,
    open: (one: SplitPart, cwd: string = site) => splitWorktrees.open(services, { ...group, cwd }, one),
    finish: (one: SplitPart) => splitWorktrees.finish(services, one),
    merge: (one: SplitPart) => splitWorktrees.merge(services, one, 'merge', mara),
    discard: (one: SplitPart) => splitWorktrees.merge(services, one, 'discard', mara),
    /** A part that wrote these files, and has ended. */
    async worked(title: string, files: Record<string, string>) {
      const one = part(title);
      const { cwd } = await splitWorktrees.open(services, group, one);
      write(cwd, files);
      await splitWorktrees.finish(services, one);
      return ended(one);
    },
    /** All that a merge could harm: the branch, its commit, and every file that is not as committed. */
    state: () => [git(site, 'log', '-1', '--format=%D %H'), git(site, 'status', '--porcelain', '--ignored')].join('\n'),
  };
}
