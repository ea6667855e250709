import { expect, test } from 'vitest';
import { RpcRegistry } from './rpc-registry.ts';

const handler = () => {};
const rule = { agent: 'open', params: {} } as const;
const steps = {
  main: (registry: RpcRegistry) => registry.add('a.b', rule, handler),
  mainForAll: (registry: RpcRegistry) => registry.add('a.b', { ...rule, colleague: 'ceo', external: true }, handler),
  person: (registry: RpcRegistry) => registry.addColleague('a.b', handler),
  external: (registry: RpcRegistry) => registry.addExternal('a.b', handler),
};

test.each([
  ['main', 'main', 'RPC method registered twice'],
  ['person', 'mainForAll', 'RPC method with a second handler for the same callers'],
  ['external', 'mainForAll', 'RPC method with a second handler for the same callers'],
  ['person', 'person', 'Person RPC variant registered twice'],
  ['mainForAll', 'person', 'Person RPC variant registered twice'],
  ['external', 'external', 'External RPC variant registered twice'],
  ['mainForAll', 'external', 'External RPC variant registered twice'],
] as const)('%s, then %s: %s', (first, second, failure) => {
  const registry = new RpcRegistry();
  steps[first](registry);
  expect(() => steps[second](registry)).toThrow(`${failure}: a.b`);
});

test("an outside agents' variant is no method until its main handler comes", () => {
  const registry = new RpcRegistry();
  steps.external(registry);
  expect([registry.get('a.b'), registry.methods()]).toEqual([undefined, []]);
  steps.person(registry);
  expect(registry.get('a.b')?.rule).toEqual({ colleagueOnly: true, colleague: 'member' });
  steps.main(registry);
  expect([registry.get('a.b')?.rule, registry.methods()]).toEqual([{ external: true, colleague: 'member' }, ['a.b']]);
});
