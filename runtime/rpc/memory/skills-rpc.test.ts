import { expect, test } from 'vitest';
import { callMethod } from '../../../tests/support/call-method.ts';
import { testCompany } from '../../../tests/support/test-company.ts';

test('a skill is saved, opened by its id and deleted; a shipped one stays', async () => {
  const { services, heard } = await testCompany();
  const changes = heard('skills.changed');
  const { id } = await callMethod(services, 'skills.save', { name: 'sums', description: 'Adds.', body: 'One\nTwo' });
  expect((await callMethod(services, 'skills.open', { id })).body).toBe('One\nTwo');
  await expect(callMethod(services, 'skills.open', { id: id.toUpperCase() })).rejects.toThrow('a skill id');
  await callMethod(services, 'skills.delete', { name: 'sums' });
  await expect(callMethod(services, 'skills.open', { id })).rejects.toThrow('This skill is missing');
  await expect(callMethod(services, 'skills.delete', { name: 'system-doctor' })).rejects.toThrow('is built in');
  expect(changes).toHaveLength(2);
});

test('of two agents’ skills of one name, the one that was meant is deleted', async () => {
  const { services, mara, ben } = await testCompany();
  const skill = { name: 'sums', description: 'Adds.', body: 'One' };
  const save = (ownerAgentId: string) => callMethod(services, 'skills.save', { ...skill, ownerAgentId });
  const [first, second] = [await save(mara), await save(ben)];
  await expect(callMethod(services, 'skills.delete', { name: 'sums' })).rejects.toThrow('name one by id');
  await callMethod(services, 'skills.delete', { name: second.id });
  expect((await callMethod(services, 'skills.list', { every: true })).filter(({ name }) => name === 'sums')).toEqual([
    first,
  ]);
  await callMethod(services, 'skills.delete', { name: 'sums' });
  await expect(callMethod(services, 'skills.delete', { name: 'sums' })).rejects.toThrow('Skill not found');
});

test("deleting the company's version of a mode brings the shipped one back", async () => {
  const { services } = await testCompany();
  const saved = await callMethod(services, 'modes.save', { key: 'web', name: 'Ours', skills: ['tax'], workspace: '' });
  expect(saved).toMatchObject({ mode: { name: 'Ours', overrides: true }, unknownSkills: ['tax'] });
  expect(await callMethod(services, 'modes.delete', { key: 'web' })).toEqual({ ok: true, restored: true });
});
