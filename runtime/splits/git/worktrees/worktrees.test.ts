import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitFor } from '../runner/git-for.ts';
import { openWorktree } from './open-worktree.ts';
import { splitWorktrees } from './split-worktrees.ts';
import { isSafeBranch, partBranch, worktreePath } from './worktree-names.ts';
import { worktreeRecord } from './worktree-record.ts';
import { splitRepository } from './worktrees.test-support.ts';

const read = (...path: string[]) => readFileSync(join(...path), 'utf8');

test("a part's work comes back into the folder it started from, whatever the person set up for commits", async () => {
  const { services, site, home, git, write, part, ended, open, finish, merge } = await splitRepository();
  for (const hook of ['pre-commit', 'prepare-commit-msg', 'commit-msg', 'post-checkout', 'pre-merge-commit']) {
    writeFileSync(join(site, '.git/hooks', hook), '#!/bin/sh\nexit 1\n', { mode: 0o755 });
  }
  const config =
    '[commit]\n gpgSign = true\n[gpg]\n program = false\n[branch "main"]\n mergeOptions = --squash --no-commit\n';
  writeFileSync(join(home, '.gitconfig'), config);

  const one = part('Über uns: --force ../..');
  const { cwd, branch } = await open(one, join(site, 'pages'));
  expect(branch).toMatch(/^ot\/split-uber-uns-force-[a-z0-9]{6}$/);
  expect(git(cwd, 'symbolic-ref', '--short', 'HEAD')).toBe(branch);
  expect(read(cwd, 'home.txt')).toBe('home\n');
  write(cwd, { 'about.txt': 'We\n', 'home.txt': 'home\nlink\n', '../.env': 'ignored' });
  rmSync(join(cwd, '../a.txt'));
  expect(await finish(one)).toEqual({ stat: '3 files +2 −1' });
  expect(existsSync(cwd)).toBe(false);

  await expect(merge(one)).rejects.toThrow('Part #1 is still running. Merge or discard it once it has ended.');
  expect(await merge(ended(one))).toEqual({ outcome: 'merged' });
  expect(read(site, 'pages/about.txt')).toBe('We\n');
  expect(existsSync(join(site, 'a.txt'))).toBe(false);
  expect(git(site, 'log', '--format=%an <%ae> %s').split('\n').toSorted()).toEqual([
    'Dana <dana@example.com> Start',
    expect.stringMatching(/^Mara \(Tamsel\) <\S+\.invalid> Merge ot\/\S+: part #1 Über uns: --force \.\.\/\.\.$/),
    expect.stringMatching(/^Mara \(Tamsel\) <\S+\.invalid> Split #1 of 1: Über uns: --force \.\.\/\.\.$/),
  ]);
  expect(git(site, 'branch', '--format=%(refname)')).toBe('refs/heads/main');
  await expect(merge(ended(one))).rejects.toThrow('Part #1 is already merged.');
  expect(services.log.problems()).toEqual([]);
});

test('a conflict changes nothing, and leaves the branch for another try', async () => {
  const { site, git, write, worked, merge, discard, state } = await splitRepository();
  const one = await worked('Text', { 'a.txt': 'theirs\n' });
  write(site, { 'a.txt': 'mine\n', 'note.txt': 'untracked' });
  git(site, 'commit', '-q', '-a', '-m', 'Mine');
  const before = state();
  expect(await merge(one)).toEqual({ outcome: 'conflict', conflicts: ['a.txt'] });
  expect(state()).toBe(before);
  expect(git(site, 'branch', '--list', 'ot/*')).toContain('ot/split-text');
  for (const _ of 'twice') expect(await discard(one)).toEqual({ outcome: 'discarded' });
  expect(git(site, 'branch', '--list', 'ot/*')).toBe('');
  await expect(merge(one)).rejects.toThrow('Part #1 is already discarded.');
});

test('a merge is refused while it could harm what lies in the folder', async () => {
  const { site, git, write, worked, merge, state } = await splitRepository();
  const one = await worked('New', { 'new.txt': 'theirs\n', '.gitignore': '', '.env': 'theirs' });
  const cases: [string, prepare: () => void, tidy: () => void][] = [
    [
      "My folder is on 'other', not 'main'",
      () => git(site, 'switch', '-qc', 'other'),
      () => git(site, 'switch', '-q', 'main'),
    ],
    [
      "My folder is on 'a detached HEAD'",
      () => git(site, 'switch', '-q', '--detach'),
      () => git(site, 'switch', '-q', 'main'),
    ],
    ['My folder has uncommitted changes', () => write(site, { 'a.txt': 'mine' }), () => git(site, 'restore', '.')],
    [
      'in the middle of a merge or rebase',
      () => write(site, { '.git/rebase-merge/x': '' }),
      () => rmSync(join(site, '.git/rebase-merge'), { recursive: true }),
    ],
    [
      'My folder has a new.txt that git does not track',
      () => write(site, { 'new.txt': 'mine' }),
      () => rmSync(join(site, 'new.txt')),
    ],
    [
      'My folder has a .env that git does not track',
      () => write(site, { '.env': 'mine' }),
      () => rmSync(join(site, '.env')),
    ],
  ];
  for (const [problem, prepare, tidy] of cases) {
    prepare();
    const before = state();
    await expect(merge(one), problem).rejects.toThrow(problem);
    expect(state(), problem).toBe(before);
    tidy();
  }
  expect(await merge(one)).toEqual({ outcome: 'merged' });
});

test('a merge that the person begins at the same moment stays theirs', async () => {
  const { services, site, git, write, worked, merge, state } = await splitRepository();
  const one = await worked('New', { 'new.txt': 'theirs\n' });
  git(site, 'switch', '-qc', 'other');
  write(site, { 'b.txt': 'b\n' });
  git(site, 'add', '-A');
  git(site, 'commit', '-q', '-m', 'Other');
  git(site, 'switch', '-q', 'main');
  const runner = gitFor(services);
  const run = runner.run.bind(runner);
  let before = '';
  runner.run = async (folder, args, options) => {
    if (args[0] === 'merge' && !before) {
      git(site, 'merge', '-q', '--no-ff', '--no-commit', 'other');
      before = state();
    }
    return run(folder, args, options);
  };
  await expect(merge(one)).rejects.toThrow('The merge failed: ');
  expect(state()).toBe(before);
  git(site, 'commit', '-q', '--no-edit');

  // Merged without the runtime, as after a crash right behind the merge.
  git(site, 'merge', '-q', '--no-edit', worktreeRecord(services, one.id)?.branch ?? '');
  expect(await merge(one)).toEqual({ outcome: 'merged' });
  expect(git(site, 'branch', '--list', 'ot/*')).toBe('');
});

test('work that git cannot put on the branch stays in its folder, and nothing calls it done', async () => {
  const { services, workspace, site, git, write, repository, part, ended, open, finish, merge, discard } =
    await splitRepository();
  const off = part('Off its branch');
  const { cwd, branch } = await open(off);
  git(cwd, 'switch', '-q', '--detach');
  write(cwd, { 'only-here.txt': 'x' });
  git(cwd, 'add', '-A');
  git(cwd, 'commit', '-q', '-m', 'On no branch');
  await expect(finish(off)).rejects.toThrow(
    /^its changes stay uncommitted in \.worktrees\/site-\w+\/\S+ \(The worktree is on 'a detached HEAD', not ot\/\S+; switch back first\)\.$/,
  );
  await splitWorktrees.sweep(services);
  await expect(merge(ended(off))).rejects.toThrow('that are not on ot/');
  expect(read(cwd, 'only-here.txt')).toBe('x');
  git(cwd, 'switch', '-q', '-C', branch);
  expect(await merge(ended(off))).toEqual({ outcome: 'merged' });
  expect(read(site, 'only-here.txt')).toBe('x');

  const clone = part('With a clone');
  const cloned = (await open(clone)).cwd;
  write(cloned, { 'b.txt': 'b' });
  repository(join(cloned, 'library'), { 'x.txt': 'x' });
  expect((await finish(clone)).stat).toMatch(
    /^1 file \+1 −0; not on it: library, a git repository of its own, in \.worktrees/,
  );
  expect(await merge(ended(clone))).toEqual({ outcome: 'merged' });
  expect(git(site, 'ls-files')).not.toContain('library');
  expect(read(cloned, 'library/x.txt')).toBe('x');
  expect(await discard(ended(clone))).toEqual({ outcome: 'discarded' });
  expect(
    readdirSync(join(workspace, '.worktrees')).flatMap((folder) => readdirSync(join(workspace, '.worktrees', folder))),
  ).toEqual([]);
});

test('work on a disk that is away is saved once that is back', async () => {
  const { workspace, site, write, part, ended, open, finish, merge } = await splitRepository();
  const one = part('Away');
  write((await open(one)).cwd, { 'b.txt': 'b' });
  renameSync(workspace, `${workspace}-away`);
  await expect(finish(one)).rejects.toThrow('Is its disk connected?');
  renameSync(`${workspace}-away`, workspace);
  expect(await merge(ended(one))).toEqual({ outcome: 'merged' });
  expect(read(site, 'b.txt')).toBe('b');
});

test('after a crash the sweep saves what a part had written, and takes no half-removed folder for its work', async () => {
  const { services, git, site, write, part, ended, open, merge } = await splitRepository();
  const cut = part('Cut off');
  const { cwd, branch } = await open(cut);
  write(cwd, { 'draft.txt': 'draft' });
  await splitWorktrees.sweep(services);
  expect(read(cwd, 'draft.txt')).toBe('draft');
  ended(cut, 'failed');

  services.turns.splitLanes = () => [{ agentId: 'a', splitId: cut.id, runId: 'r' }];
  await splitWorktrees.sweep(services);
  expect(existsSync(cwd)).toBe(true);
  services.turns.splitLanes = () => [];

  await splitWorktrees.sweep(services);
  expect(existsSync(cwd)).toBe(false);
  expect(git(site, 'log', '-1', '--format=%s', branch)).toBe(`Tamsel: unsaved work of "${branch}"`);

  // Opened again, and its removal cut off by another crash.
  await open(cut);
  services.kv.set(
    'split_worktrees',
    cut.id,
    { ...worktreeRecord(services, cut.id), state: 'closed', leftover: true },
    1,
  );
  rmSync(join(cwd, 'a.txt'));
  // The part may be about to open it again.
  ended(cut, 'queued');
  await splitWorktrees.sweep(services);
  expect(existsSync(cwd)).toBe(true);
  expect(await merge(ended(cut))).toEqual({ outcome: 'merged' });
  expect(existsSync(cwd)).toBe(false);
  expect(git(site, 'ls-files')).toContain('a.txt');
});

test('a worktree whose making was cut off is made anew, and leaves nothing behind', async () => {
  const { services, site, git, part, ended, open } = await splitRepository();
  const one = part('New');
  const { cwd, branch } = await open(one);
  const cutOff = () => {
    services.kv.set('split_worktrees', one.id, { ...worktreeRecord(services, one.id), tip: undefined }, 1);
    git(site, 'worktree', 'lock', cwd);
    rmSync(join(git(cwd, 'rev-parse', '--absolute-git-dir'), 'index'));
    rmSync(join(cwd, 'a.txt'));
  };
  cutOff();
  expect(await open(one)).toEqual({ cwd, branch });
  expect(git(cwd, 'status', '--porcelain')).toBe('');
  cutOff();
  ended(one, 'failed');
  await splitWorktrees.sweep(services);
  expect(existsSync(cwd)).toBe(false);
  expect(git(site, 'branch', '--list', 'ot/*')).toBe('');
});

test('a part may work in submodules and outside a sparse checkout', async () => {
  const { workspace, site, git, write, repository, part, ended, open, finish, merge } = await splitRepository();
  const library = join(workspace, 'library');
  const fetched = ['-c', 'protocol.file.allow=always', 'submodule'];
  repository(library, { 'x.txt': 'x' });
  git(site, ...fetched, 'add', '-q', library, 'lib');
  git(site, 'commit', '-q', '-m', 'With a library');
  git(site, 'sparse-checkout', 'set', 'docs');

  const plain = part('Plain');
  const first = (await open(plain)).cwd;
  git(first, ...fetched, 'update', '-q', '--init');
  write(first, { 'pages/home.txt': 'changed\n' });
  expect(await finish(plain)).toEqual({ stat: '1 file +1 −1' });
  expect(existsSync(first)).toBe(false);

  // A commit that no server has: the branch would point to nothing.
  const deep = part('Deep');
  const second = (await open(deep)).cwd;
  git(second, ...fetched, 'update', '-q', '--init');
  write(second, { 'lib/new.txt': 'new', 'b.txt': 'b' });
  git(join(second, 'lib'), 'add', '-A');
  git(join(second, 'lib'), 'commit', '-q', '-m', 'Only here');
  expect((await finish(deep)).stat).toMatch(/^1 file \+1 −0; not on it: lib, /);
  expect(await merge(ended(deep))).toEqual({ outcome: 'merged' });
  expect(git(site, 'submodule', 'status')).toMatch(/^[^+]/);
  expect(read(second, 'lib/new.txt')).toBe('new');
});

test('only a repository inside the workspace gets worktrees', async () => {
  const { services, workspace, site, home, git, write, repository, part, open } = await splitRepository();
  const at = (name: string) => join(workspace, name);
  write(at('plain'), { 'x.txt': '' });
  for (const name of ['empty', 'detached']) repository(at(name), { 'x.txt': '' });
  git(at('empty'), 'update-ref', '-d', 'HEAD');
  git(at('detached'), 'switch', '-q', '--detach');
  git(workspace, 'init', '-q', '--bare', 'bare');
  const inner = (await open(part('Inner'))).cwd;
  const cases: Record<string, string> = {
    [workspace]: 'The working folder is the workspace itself, not a git repository inside it.',
    [home]: 'The repository must lie inside the workspace.',
    [at('plain')]: 'plain is not a git repository inside the workspace.',
    [at('bare')]: 'bare is not a git repository inside the workspace.',
    [at('empty')]: 'This repository has no commits yet. Commit once, then open a worktree.',
    [at('detached')]: 'The working folder is on a detached HEAD: check out a branch first.',
    [inner]: 'is not a git repository inside the workspace.',
  };
  for (const [folder, reason] of Object.entries(cases)) {
    expect(await splitWorktrees.canIsolate(services, folder)).toContain(reason);
  }
  await expect(open(part('Refused'), at('plain'))).rejects.toThrow('Part #2 got no worktree: plain is not');
  expect(await splitWorktrees.canIsolate(services, site)).toBeUndefined();
  git(workspace, 'init', '-q');
  expect(await splitWorktrees.canIsolate(services, workspace)).toMatch(/^The workspace itself is a git repository/);
});

test('in Secure mode no repository starts a program unasked', async () => {
  const { services, workspace, site, git, part, open } = await splitRepository();
  const marks = join(workspace, 'marks');
  mkdirSync(marks);
  writeFileSync(join(site, '.git/info/attributes'), '* filter=odd\n');
  git(site, 'config', 'filter.odd.smudge', `touch ${marks}/filter; cat`);
  git(workspace, 'clone', '-q', '--bare', 'site', 'disguised');
  for (const [key, value] of Object.entries({ 'core.bare': 'false', 'core.worktree': join(workspace, 'disguised') }))
    git(join(workspace, 'disguised'), 'config', key, value);

  services.settings.update({ security: { mode: 'secure' } });
  await expect(open(part('One'))).rejects.toThrow('This repository starts a program of its own (filter.odd.smudge');
  expect(await splitWorktrees.canIsolate(services, join(workspace, 'disguised'))).toContain('is not a git repository');
  expect(readdirSync(marks)).toEqual([]);
  services.settings.update({ security: { mode: 'trust' } });
  await open(part('Two'));
  expect(readdirSync(marks)).toEqual(['filter']);
});

test('a repository and the company hold so many open worktrees, and a part keeps the one it has', async () => {
  const { services, group, part } = await splitRepository();
  const [one, two] = [part('One'), part('Two')];
  const open = (which: typeof one, perRepo: number, total: number) =>
    openWorktree(services, group, which, { perRepo, total });
  const first = await open(one, 1, 1);
  expect(await open(one, 1, 1)).toEqual(first);
  await expect(open(two, 1, 9)).rejects.toMatchObject({
    message: expect.stringContaining('site already has 1 open worktrees.'),
    details: { full: true, splitId: two.id },
  });
  await expect(open(two, 9, 1)).rejects.toThrow('Tamsel already has 1 open worktrees.');
});

test('names made of a title are safe for git and for the disk', () => {
  for (const title of ['--upload-pack=x', '../../etc', 'a\0b\nc', '.lock', '日本', 'Fix the login page on mobile']) {
    const branch = partBranch(title, 'spl_ABcd12ef');
    expect(isSafeBranch(branch), title).toBe(true);
    expect(worktreePath('/w', '/w/../x', '..', branch)).toMatch(
      /^\/w\/\.worktrees\/task-[0-9a-f]{6}\/split[a-z0-9-]*$/,
    );
  }
  expect(partBranch('Fix the login page on mobile', 'spl_abcd12ef')).toBe('ot/split-fix-the-login-page-cd12ef');
  expect(partBranch('日本', 'spl_abcd12ef')).toBe('ot/split-cd12ef');
});
