import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Company } from '../../../common/records/company.ts';
import { listCompanies } from '../../../machine/companies/companies.ts';
import { sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import type { Services } from '../../services.ts';
import { currentSchema } from '../../storage/data-file/schema-version.ts';
import { databaseFile } from '../../storage/data-paths.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { leftCompanyOf, mayBeLinkedElsewhere, withStandings } from './left-companies.ts';

test('a company that this PC was removed from is known by its key, and stands beside no living one', () => {
  const dir = tempFolder();
  const add = (id: string, companyKey: string, isLeft: boolean) => {
    mkdirSync(join(dir, id));
    const db = databaseAt(currentSchema, databaseFile({ data: join(dir, id) }));
    const kv = new KvStore(db);
    const key = Buffer.from(id);
    kv.set('company', 'key', { pub: companyKey }, 1);
    kv.set('device', 'identity', { publicKey: toBase64Url(key) }, 1);
    kv.set('work', 'removed', sha256Hex(isLeft ? key : Buffer.from('of another PC, in a backup')), 1);
    db.close();
  };
  add('company-2', 'acme', true);
  add('company-3', 'acme', false);
  add('company-4', 'bakery', true);
  mkdirSync(join(dir, 'company-5'));
  const app = { companies: { dir, first: join(dir, 'company-5') }, dataDir: join(dir, 'company-5') };
  const services = { host: { app } } as unknown as Services;

  expect(['acme', 'bakery', 'other'].map((key) => leftCompanyOf(services, key)?.id)).toEqual([
    'company-2',
    'company-4',
    undefined,
  ]);
  const marked = withStandings(listCompanies(app)).map(({ id, closed }) => [id, closed]);
  expect(marked.filter(([, closed]) => closed)).toEqual([
    ['company-2', 'replaced'],
    ['company-4', 'removed'],
  ]);
});

test('a company whose data file cannot be read may have other PCs, and one without a data file has none', () => {
  const folder = tempFolder();
  const company: Company = { id: 'company-2', label: 'Bakery', folder, current: false };
  expect(mayBeLinkedElsewhere(company)).toBe(false);
  writeFileSync(databaseFile({ data: folder }), 'no data file of this version');
  expect(mayBeLinkedElsewhere(company)).toBe(true);
});
