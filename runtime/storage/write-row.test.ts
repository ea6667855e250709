import { expect, test } from 'vitest';
import { humanId } from '../../common/ids.ts';
import { type TestCompany, testCompany } from '../../tests/support/test-company.ts';

/** Makes a record, and gives how it is renamed. */
type Make = (company: TestCompany) => { id: string; rename(): unknown };

const space: Make = ({ services: { agents } }) => {
  const { id } = agents.spaces.save({ name: 'Shop' });
  return { id, rename: () => agents.spaces.save({ id, name: 'Stall' }) };
};
const agent: Make = ({ services: { agents }, ben: id }) => ({ id, rename: () => agents.update(id, { name: 'Bo' }) });
const person: Make = ({ services: { people }, ann: id }) => ({ id, rename: () => people.save({ id, name: 'Anna' }) });
const todo: Make = ({ services: { tasks } }) => {
  const { id } = tasks.create({ title: 'Call', createdBy: humanId });
  return { id, rename: () => tasks.update(id, { title: 'Ring' }, humanId) };
};

test.each<[table: string, column: string, written: string, make: Make]>([
  ['spaces', 'kind', 'client', space],
  ['agents', 'status', 'resting', agent],
  ['people', 'scopes', '{"role":"auditor","spaces":"allButPrivate","mayPay":false}', person],
  ['tasks', 'kind', 'project', todo],
])('what a later version wrote into %s.%s outlasts another change here', async (table, column, written, make) => {
  const company = await testCompany();
  const { db } = company.services;
  const { id, rename } = make(company);
  db.run(`UPDATE ${table} SET ${column} = ? WHERE id = ?`, [written, id]);
  rename();
  expect(db.get(`SELECT ${column} AS kept FROM ${table} WHERE id = ?`, [id])).toEqual({ kept: written });
});
