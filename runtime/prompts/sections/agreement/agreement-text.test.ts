import { expect, test } from 'vitest';
import type {
  PermissionCategory,
  SecurityMode,
  SecuritySettings,
} from '../../../../common/security/security-settings.ts';
import { defaultSecurity } from '../../../../common/security/security-settings.ts';
import type { SecurityTopic } from '../../../../common/security/security-topics.ts';
import { agreementText, topicAgreementLine } from './security-section.ts';

function lines(mode: SecurityMode, changes: Partial<SecuritySettings> = {}): string[] {
  const texts: Partial<Record<SecurityTopic, string>> = { general: 'Ask little.', write: 'Keep a copy.\n\nAlways.' };
  const security = { ...defaultSecurity(mode), ...changes };
  return agreementText({ security, name: 'the person', folder: String, text: (_, topic) => texts[topic] ?? '' }).split(
    '\n',
  );
}

test('in Trust AI mode only the steps that still ask have a line', () => {
  const open = lines('trust');
  expect(open[1]).toMatch(
    /^The person runs this PC in Trust AI mode.* files in trust, in this order: general\.md, write\.md\./,
  );
  expect(open.slice(2).join('\n')).toBe(
    '\n### How I decide\nAsk little.\n\n### Changing and deleting files\nKeep a copy.\n\nAlways.',
  );
  expect(lines('trust', { message: 'ask', otherPcs: 'no' }).filter((line) => line.startsWith('- '))).toEqual([
    '- Messages to people outside the company: the app asks the person before each message and holds it until they answer.',
    expect.stringContaining("don't ask a second time"),
    expect.stringMatching(/^- A step the app blocked or the person declined did not happen/),
    "- Feedback from agents to Tamsel's maker: the app asks the person before each report to Tamsel's maker.",
    '- Calls from agents on other PCs: this PC refuses them.',
  ]);
});

test('in Secure mode every topic says what is open, with its text below it', () => {
  const text = lines('secure').join('\n');
  expect(text).toContain(
    'the person first.\n  Keep a copy.\n\n  Always.\n- Running commands: the app asks the person before each command.',
  );
  expect(text).toMatch(/mine not to make\.\n\n### When I check with the person\nAsk little\.$/);

  const cases: [PermissionCategory, Partial<SecuritySettings>, RegExp][] = [
    ['read', {}, /shared temp\); elsewhere the app asks Dana first\.$/],
    ['read', { readFolders: ['/a', '/b'] }, /temp\) and in \/a, \/b; elsewhere/],
    ['write', { write: 'all' }, /: open everywhere on this PC\.$/],
    ['web', { web: 'yes' }, /^The web: open\.$/],
    ['web', { webDomains: ['a.de'] }, /: searching is open, and so are a\.de with their subdomains; before/],
    ['computer', { computer: 'chosen', computerApps: ['gimp'] }, /: open for gimp; for any other app the app asks/],
    ['computer', { computer: 'chosen' }, /: the app asks Dana before each app I operate; Tamsel's own window/],
    ['money', { money: 'yes' }, /^Spending money: closed/],
  ];
  for (const [topic, changes, line] of cases) {
    expect(topicAgreementLine({ ...defaultSecurity('secure'), ...changes }, topic, 'Dana')).toMatch(line);
  }
});
