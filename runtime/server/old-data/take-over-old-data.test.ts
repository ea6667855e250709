import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { fingerprint, writeFiles } from '../../../tests/support/folder-files.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { databaseFile } from '../../storage/data-paths.ts';
import { Database } from '../../storage/database.ts';
import { companyWithOldFolder } from './old-folder.test-support.ts';
import { takeOverOldData } from './take-over-old-data.ts';

const text = (file: string) => readFileSync(file, 'utf8');

test('files and settings are taken only where nothing stands here, and what failed is said', async () => {
  const { services, old, here } = await companyWithOldFolder();
  writeFiles(old, {
    'memory/a.md': 'old',
    'memory/people/b.md': 'old',
    'memory/blocked/c.md': 'old',
    'memory/agents/x/d.md': 'old',
    'workspace/skills/bake/SKILL.md': 'old',
    'workspace/skills/bake/more/oven.txt': 'old',
    'workspace/skills/mine/SKILL.md': 'old',
    'workspace/skills/junk/notes.md': 'old',
    'agents/x/agent.json': '{"label":"Xena"}',
    'agents/x/skills/s/SKILL.md': '',
    'settings.json':
      '// mine\n{"profile":{"name":"Old","company":"Loom","language":"???"},"preferences":{"enterSends":false},"security":{"mode":"secure"}}',
    'ostrel.db': 'no database at all, but long enough to be looked at',
  });
  symlinkSync(join(old, 'settings.json'), join(old, 'memory', 'link.md'));
  writeFiles(services.paths.data, {
    'memory/a.md': 'new',
    'memory/blocked': '',
    'workspace/skills/mine/SKILL.md': 'new',
  });
  services.settings.update({ profile: { name: 'New' } });

  expect(await takeOverOldData(services)).toMatchObject({
    memory: { copied: 1, skipped: 1, failed: 1, keyed: { agents: 1 } },
    skills: { copied: 1, skipped: 1, names: ['bake'] },
    settings: ['profile.company', 'preferences.enterSends'],
    database: 'unreadable',
  });
  expect(readdirSync(here('memory'))).toEqual(['a.md', 'blocked', 'people']);
  const files = ['memory/a.md', 'workspace/skills/mine/SKILL.md', 'workspace/skills/bake/more/oven.txt'];
  expect(files.map((name) => text(here(name)))).toEqual(['new', 'new', 'old']);
  expect(text(here('old-data/REPORT.md')).split('## ')[2]).toBe(`Not taken over

- The database could not be read (file is not a database). Chats, tasks, agents' settings and secrets inside it are not here.
- Agents (not recreated – an agent acts, so that is your decision):
  - Xena – ${old}/agents/x (1 skill)
- Memory notes that could not be copied: at least 1, in ${old}/memory.
- Memory of old agents, spaces and chats: memory/agents/ (1 note) in ${old}/memory.
- Your workspace files and projects: ${old}/workspace.

`);
  expect([await takeOverOldData(services), readdirSync(services.paths.temp)]).toEqual([undefined, []]);
});

test('a database of any age becomes readable files, within their limits', async () => {
  const { services, old, here } = await companyWithOldFolder();
  const db = new Database(databaseFile({ data: old }));
  db.exec(`
    CREATE TABLE agents (id, name); INSERT INTO agents VALUES ('x', 'Xena');
    CREATE TABLE conversations (id, title);
    INSERT INTO conversations VALUES ('blank', 'Blank'), ('huge', 'Huge'), ('long', '../Café  Plan!');
    CREATE TABLE messages (conversation_id, author_id, body, created_at);
    INSERT INTO messages VALUES ('blank', 'x', ' ', 0), ('huge', 'x', printf('%.*c', 52428800, 'x'), 0);
    WITH RECURSIVE n(i) AS (SELECT 1 UNION SELECT i + 1 FROM n WHERE i < 2001)
      INSERT INTO messages SELECT 'long', IIF(i % 2, 'x', 'human'), 'line ' || i, IIF(i = 3, 'never', 0) FROM n;
    CREATE TABLE tasks (title, notes, status, assignee_kind, parent_id);
    INSERT INTO tasks VALUES ('Sign', 'a\n b', 'waiting', 'human', 'p'), ('Old', '', 'done', 'agent', NULL);`);
  db.close();
  const before = fingerprint(old);

  expect(await takeOverOldData(services)).toMatchObject({ chats: { count: 1, messages: 2000, cut: 1 }, tasks: 1 });
  expect(readdirSync(here('old-data/chats'))).toEqual(['003-cafe-plan.md']);
  expect(text(here('old-data/chats/003-cafe-plan.md'))).toContain(
    'Old chat long · 2001 messages (the newest 2000 are here).\n\n**You** · 1970-01-01 00:00\n\nline 2\n\n**Xena** · unknown\n\nline 3\n',
  );
  expect(text(here('old-data/open-tasks.md'))).toContain(
    '-   **Sign** · waiting · for You · since 1970-01-01\n  a b\n',
  );
  expect([fingerprint(old), services.log.problems()]).toEqual([before, []]);
});

test('secrets stay due until the vault has had its say on each', async () => {
  const { services, oldDatabase, here } = await companyWithOldFolder();
  const db = oldDatabase(91);
  const secret = async (id: string, value: string, more = {}) => {
    insertRows(db, 'secrets', { id, label: id, kind: 'password', ...more });
    db.run('UPDATE secrets SET cipher = ? WHERE id = ?', [
      value ? await services.host.encrypt(value) : Buffer.from('?'),
      id,
    ]);
  };
  insertRows(db, 'secret_groups', { id: 'Bank', label: 'Bank', kind: 'login' }, { id: 'Shop', label: 'Shop' });
  for (const id of ['Mail', 'Here']) await secret(id, `${id}-value`, { tags: ['t'] });
  await secret('Refused', 'Refused-value', { kind: 'fingerprint' });
  await secret('code', '{"k":"ABCDABCDABCDABCD","a":"SHA1","d":8,"p":30}', { group_id: 'Bank', kind: 'totp' });
  await secret('user', 'ada', { group_id: 'Shop', field: 'user' });
  await secret('pass', '', { group_id: 'Shop', field: 'pass' });
  const report = () => text(here('old-data/REPORT.md'));

  const { secrets, host } = services;
  await secrets.save({ id: 'Here', label: 'Here', kind: 'note', value: 'as it is here' });

  const locked = vi.spyOn(host, 'encrypt').mockRejectedValue(new Error('The keyring is locked.'));
  await takeOverOldData(services);
  expect(report()).toMatch(/- Secrets: 0 \(none\)\..*could not be stored here yet: Mail, Here, Refused, Bank, Shop\./s);

  locked.mockRestore();
  await takeOverOldData(services);
  await takeOverOldData(services);
  expect(await Promise.all(['Mail', 'Here'].map((id) => secrets.use(id, 'system')))).toEqual([
    'Mail-value',
    'as it is here',
  ]);
  expect(secrets.list()).toMatchObject([
    { id: 'code', field: 'totp', hint: '8 digits · 30 s', group: { id: 'Bank', kind: 'login' } },
    { id: 'Here' },
    { id: 'Mail', tags: ['t'] },
  ]);
  expect(report()).toMatch(
    /Secrets: 2 \(Mail, Bank\)\. Already here, not changed: Here\..*folder\): Shop\..*accept: Refused\./s,
  );
  expect(report() + text(here('old-data/takeover.json'))).not.toMatch(/stored here yet|-value|ABCD/);
});

test('a takeover that is stopped leaves no record; a folder that is gone still gets its report', async () => {
  const { services, old, here } = await companyWithOldFolder();
  await takeOverOldData(services, AbortSignal.abort());
  expect(existsSync(here('old-data/takeover.json'))).toBe(false);
  rmSync(old, { recursive: true });
  expect(await takeOverOldData(services)).toMatchObject({ database: 'missing' });
  expect(text(here('old-data/REPORT.md'))).toContain('## Not taken over\n\n- Nothing.\n');
});
