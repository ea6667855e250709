import { expect, test } from 'vitest';
import { humanId } from '../../common/ids.ts';
import { danasCompany } from '../../tests/support/test-company.ts';
import { resolveMemberIds } from './resolve-members.ts';

test('members are named by id, name, first name or a made-up id, never by a guess', async () => {
  const { services, mara, ben, ann } = await danasCompany();
  const [weber] = ['Kim Weber', 'Kim Lee'].map((name) => services.agents.create({ name, createdBy: humanId }).id);
  const resolve = (...names: string[]) => resolveMemberIds({ services, agent: services.agents.require(mara) }, names);
  expect(resolve(' ben', ben, 'Dana', 'CEO', 'Ann', 'ag_kim-weber')).toEqual([ben, humanId, ann, weber]);
  expect(resolve(`Ben (${ben})`, 'the person', '@Ann')).toEqual([ben, humanId, ann]);
  expect(resolve('Ben', 'Kim')).toMatchObject({
    refused: expect.stringMatching(/^"Kim" fits Kim .*, Kim .*: name one by id\.$/),
  });
  expect(resolve('Zoe')).toEqual({
    refused: expect.stringMatching(/^Nobody is called "Zoe"\. .*Ann \(per_.*, Dana \(human\)\.$/),
  });
  expect(resolve('per_gone0000')).toEqual({ refused: 'per_gone0000 is not a person of the organisation (any more).' });
});
