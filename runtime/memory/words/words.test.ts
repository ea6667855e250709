import { expect, test } from 'vitest';
import { approvalBacked, claimsApproval } from './approval-claims.ts';
import { keyTermCoverage, mentionsAnyId, wordJaccard, wordOverlapShare } from './text-similarity.ts';

test('the measures of likeness', () => {
  expect(wordJaccard('Invoice for ACME', 'ACME invoice overdue')).toBe(2 / 3);
  expect(wordJaccard('the a', 'the a')).toBe(0);
  const source = 'We discussed the quarterly revenue in the meeting';
  expect(wordOverlapShare(source, 'Meeting notes about quarterly revenue numbers')).toBe(0.5);
  expect(wordOverlapShare(source, 'Meeting notes about revenue 四半期の売上についての会議')).toBeUndefined();
  expect(keyTermCoverage(['invoice', 'acme', 'overdue'], 'Overdue invoices list')).toBe(2 / 3);
  expect(keyTermCoverage(['aaa', 'bbb', 'ccc', 'ddd', 'eee', 'fff'], 'aaa bbb ccc ddd eee')).toBe(1);
  expect(['see inv 2024 17 here', 'see inv-2024-170 here'].map((text) => mentionsAnyId(['INV-2024-17'], text))).toEqual(
    [true, false],
  );
});

test('what claims an approval, and what only speaks of one', () => {
  const claiming = [
    'The person approved the post.',
    'Anna gave her OK for the newsletter.',
    'Send it.',
    'We can publish on Monday.',
    'She gave the go-ahead, then we publish.',
    'Der Text ist freigegeben.',
    'Did she? It may now go out',
    'Not the photo, but post it',
    'Sie hat grünes Licht gegeben.',
    'Druckfreigabe erteilt',
    'Das darf jetzt veröffentlicht werden.',
    'Schick es raus!',
  ];
  const harmless = [
    'Please send it via mail.',
    'It can publish on Monday.',
    'The text is not approved yet.',
    'If she approves, we can post.',
    'Approval is pending.',
    'Was it approved?',
    'Der Ordner ist freigegeben.',
    'Approved, but only after the legal check.',
    'It needs her OK first.',
    'It wasn’t approved.',
    'She gave him the book.',
    'Keine Freigabe erteilt.',
    'Send it as soon as she says so.',
  ];
  expect([...claiming, ...harmless].filter(claimsApproval)).toEqual(claiming);
  expect(['Looks fine.', 'Go ahead.'].map((source) => approvalBacked('It is approved.', source))).toEqual([
    false,
    true,
  ]);
  expect(approvalBacked('She likes tea.', '')).toBe(true);
});
