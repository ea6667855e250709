import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { effectiveSecurity } from '../../common/security/effective-security.ts';
import type { SecuritySettings } from '../../common/security/security-settings.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import type { GateStep } from './gate/gate-request.ts';
import { rightsOf, securityVerdict } from './security-verdict.ts';

type Case = [section: Partial<SecuritySettings>, step: Omit<GateStep, 'agentId'>, verdict: string];

function expectVerdicts(home: string, cases: Case[]): void {
  const [data, workspace] = [join(home, 'data'), join(home, 'work')];
  const places = { data, workspace, temp: join(data, 'tmp'), resources: join(home, 'app'), ownApp: 'tamsel' };
  for (const [section, step, expected] of cases) {
    const security = effectiveSecurity({ security: { mode: 'secure', ...section } });
    const { verdict, capability, why } = securityVerdict(rightsOf(security), places, { agentId: 'a1', ...step });
    const under = why ?? (capability === step.capability ? '' : capability);
    expect(`${verdict} ${under}`.trim(), JSON.stringify([section, step])).toBe(expected);
  }
}

test('each capability follows its switch', () => {
  const trust = { mode: 'trust' } as const;
  const sites = { webDomains: ['example.org'] };
  const apps: Partial<SecuritySettings> = { computer: 'chosen', computerApps: ['paint'] };
  expectVerdicts(tempFolder(), [
    [{ money: 'yes' }, { capability: 'money' }, 'closed money'],
    [{ ...trust, money: 'ask' }, { capability: 'money' }, 'ask'],
    [{ ...trust, commands: 'ask' }, { capability: 'commands' }, 'open'],
    [sites, { capability: 'web', site: 'docs.example.org' }, 'open'],
    [sites, { capability: 'web', site: 'notexample.org' }, 'ask'],
    [sites, { capability: 'web' }, 'ask'],
    [{}, { capability: 'web', web: 'search' }, 'open'],
    [{ web: 'ask' }, { capability: 'web', web: 'search' }, 'ask'],
    [apps, { capability: 'computer', app: 'Paint.exe' }, 'open'],
    [apps, { capability: 'computer', app: 'Bank' }, 'ask'],
    [{ computer: 'yes' }, { capability: 'computer', app: 'Tamsel.exe' }, 'closed own-window'],
    [{}, { capability: 'otherPcs' }, 'open'],
    [{ ...trust, otherPcs: 'no' }, { capability: 'otherPcs' }, 'closed'],
    [{ feedback: 'yes' }, { capability: 'feedback' }, 'closed feedback'],
    [{ ...trust, message: 'ask' }, { capability: 'feedback' }, 'ask'],
    [{}, { capability: 'write' }, 'ask'],
    ...['site/.git/config', 'site/.git', 'a/.GIT /hooks/x', 'a/GIT~1/x', 'a/.g\u200cit/config'].map(
      (path): Case => [{}, { capability: 'write', path }, 'ask commands'],
    ),
    [{ commands: 'yes' }, { capability: 'write', path: 'site/.git/config' }, 'open'],
    [{}, { capability: 'write', path: '.gitignore' }, 'open'],
    [{}, { capability: 'read', path: '../data/agents/a1/last-run.md' }, 'open'],
    [{}, { capability: 'read', path: '../data/agents/README.md' }, 'open'],
    ...['agents/b2/last-run.md', 'agents', 'exports/chats-1'].map(
      (path): Case => [{}, { capability: 'read', path: `../data/${path}` }, 'ask'],
    ),
  ]);
});

test('no link and no ".." leads out of an agent’s places unasked', () => {
  const home = tempFolder();
  for (const folder of ['data/security/trust', 'work/a/b', 'private/deep'])
    mkdirSync(join(home, folder), { recursive: true });
  const links = {
    out: '../private/deep',
    in: 'a/b',
    dangling: '../private/new.txt',
    chain: 'dangling',
    text: join(home, 'data/security/secure/general.md'),
    loop: 'loop',
  };
  for (const [name, target] of Object.entries(links)) symlinkSync(target, join(home, 'work', name));
  const write = (path: string) => ({ capability: 'write', path }) as const;
  const wideOpen = { write: 'all', setup: 'yes' } as const;
  expectVerdicts(home, [
    [{}, write('a/../..x'), 'open'],
    [{}, write('loop/x'), 'open'],
    [{}, write('../private/x'), 'ask'],
    [{}, write('out/x'), 'ask'],
    [{}, write('out/../x'), 'ask'],
    [{}, write('in/../../x'), 'ask'],
    [{}, write('dangling'), 'ask'],
    [{}, write('chain'), 'ask'],
    [wideOpen, write('text'), 'closed security'],
    [wideOpen, write('out/../../data/security/trust/general.md'), 'closed security'],
    [{ write: 'all' }, write('skills/x/SKILL.md'), 'ask setup'],
    [{ write: 'all' }, write('agents/a2/skills/x/SKILL.md'), 'ask setup'],
    [{}, write('agents/a1/skills/x/SKILL.md'), 'open'],
    [{}, write('agents/a2/notes.md'), 'open'],
    [{ write: 'all' }, write('../data/settings.json'), 'ask setup'],
    [{ write: 'all' }, write('../data/bin/ot'), 'ask setup'],
    [{}, write('../data/agents/a1/../a2/SYSTEM.md'), 'ask setup'],
    [{}, { capability: 'read', path: '../data/logs/../runtime.json' }, 'ask'],
    [{}, { capability: 'read', path: '../data/browser-history.json' }, 'ask'],
    [{}, { capability: 'read', path: '../data/ostrel.db' }, 'ask'],
  ]);
});
