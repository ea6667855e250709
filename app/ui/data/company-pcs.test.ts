import { expect, onTestFinished, test } from 'vitest';
import type { Agent } from '../../../common/records/agent.ts';
import { ownAgentList } from './company-pcs.ts';
import { agentList } from './organisation.ts';
import { ownManager } from './own-manager.ts';

test('on a member’s PC, what is the member’s own goes to no agent of the company', () => {
  onTestFinished(() => void (agentList.value = []));
  const manager = { name: 'Ann', mode: 'manager', template: 'manager', status: 'idle' };
  agentList.value = [
    { ...manager, id: 'companys', createdAt: 1, deviceId: 'danas', ofCompany: true },
    { ...manager, id: 'companys-here', createdAt: 1, ofCompany: true },
    { ...manager, id: 'own', createdAt: 2 },
    { ...manager, id: 'on-laptop', createdAt: 3, deviceId: 'laptop' },
  ] as Agent[];
  expect(ownAgentList.value.map(({ id }) => id)).toEqual(['own', 'on-laptop']);
  expect(ownManager.value?.id).toBe('own');
});
