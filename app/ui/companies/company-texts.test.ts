import { expect, test } from 'vitest';
import type { CompanyView } from '../../../common/records/company.ts';
import { companyName, deleteText, keeperOf, leaveText } from './company-texts.ts';

const company: CompanyView = { id: 'studio', label: 'Studio', folder: '/c/studio', current: false, running: true };
const linkedPcs = [{ name: 'Attic', online: false }];

test.each([
  ['Studio', '/c/studio', 'Studio'],
  ['studio', 'C:\\c\\studio', 'Unnamed company'],
  ['Company 2', '/c/company-2', 'Unnamed company'],
  ['First company', '/first', 'Unnamed company'],
])('%s in %s is shown as %s', (label, folder, name) => expect(companyName({ label, folder })).toBe(name));

test('a company that lives elsewhere too is left, and only linked PCs of a running one hear of it', () => {
  const kept = { ...company, linkedPcs };
  expect([company, kept, { ...kept, role: 'employee' as const }].map(keeperOf)).toEqual([undefined, 'pcs', 'firm']);
  const withColleague = { ...company, linkedPcs: [{ name: 'Desk', online: true, isColleagues: true as const }] };
  expect(keeperOf(withColleague)).toBeUndefined();
  expect(deleteText(withColleague)).toContain('colleagues’ PCs have only what was shared');
  expect(leaveText(kept)).toContain('and the PCs it is linked with drop this one. Your linked PCs keep the company.');
  expect(leaveText(kept)).toContain('What is stored only on this PC goes with it.');
  expect(leaveText({ ...kept, running: false })).not.toContain('drop this one');
});
