import { expect, test } from 'vitest';
import type { Person } from '../../../common/records/person.ts';
import { peopleTree } from './people-tree.ts';

test('people in a circle of managers, and the agents of the owner, stand at the top', () => {
  const managers = { human: undefined, ann: 'bob', bob: 'ann', cy: 'ann' };
  const people = Object.entries(managers).map(([id, managerId]) => ({ id, name: id, managerId }) as Person);
  const tree = peopleTree(people, [{ managerId: 'human' }, { managerId: 'bob' }]);
  expect(tree.agents).toEqual([{ managerId: 'human' }]);
  expect(tree.people.map(({ person, people, agents }) => [person.id, people.length, agents.length])).toEqual([
    ['human', 0, 0],
    ['ann', 1, 0],
    ['bob', 0, 1],
  ]);
});
