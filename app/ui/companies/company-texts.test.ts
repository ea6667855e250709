import { expect, test } from 'vitest';
import type { CompanyView } from '../../../common/records/company.ts';
import { companyName, deleteText, keeperOf, leaveText, nameAmongCompanies } from './company-texts.ts';

const company: CompanyView = { id: 'studio', label: 'Studio', folder: '/c/studio', current: false, running: true };
const linkedPcs = [{ name: 'Attic', online: false }];

test.each([
  [{ label: 'studio' }, 'studio'],
  [{ label: 'studio', unnamed: true as const }, 'Unnamed company'],
  [{ label: 'Company 2' }, 'Unnamed company'],
  [{ label: 'First company' }, 'Unnamed company'],
])('%j is shown as %s', (called, name) => expect(companyName(called)).toBe(name));

test('a copy is told from its original', () => {
  const copy = { ...company, id: 'company-2', folder: '/c/company-2' };
  const shown = [company, copy, { ...company, id: null, label: 'Bakery', folder: '/first' }];
  expect(shown.map((one) => nameAmongCompanies(one, shown))).toEqual([
    'Studio · studio',
    'Studio · company-2',
    'Bakery',
  ]);
});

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
