import { expect, onTestFinished, test } from 'vitest';
import { testServices } from '../../tests/support/test-services.ts';
import type { Services } from '../services.ts';
import { serviceBuilders } from './service-builders.ts';
import { shutdownSteps } from './shutdown-steps.ts';

test('no service is looked for before it is built', async () => {
  const early: string[] = [];
  const { rootWatcher: first } = serviceBuilders;
  onTestFinished(() => {
    serviceBuilders.rootWatcher = first;
  });
  serviceBuilders.rootWatcher = (services, options) => {
    for (const name of Object.keys(serviceBuilders)) noteEarlyReads(services, name, early);
    return first(services, options);
  };
  await testServices();
  expect(early).toEqual([]);
});

test('every service that holds something open is stopped with the runtime', async () => {
  const services = Object.entries(await testServices());
  const isHeld = (service: object) => ['stop', 'close', 'dispose'].some((end) => end in service);
  const held = new Set(services.flatMap(([name, service]) => (isHeld(Object(service)) ? name : [])));
  const stopping = new Proxy<Partial<Services>>({}, { get: (_, name) => void held.delete(String(name)) });
  for (const { run } of shutdownSteps(stopping)) run(0);
  // The one is stopped by its start, and the other stops the agents' work.
  expect([...held]).toEqual(['ownership', 'workStop']);
});

function noteEarlyReads(services: Services, name: string, early: string[]): void {
  Object.defineProperty(services, name, {
    configurable: true,
    get: () => void early.push(name),
    set: (value) => Object.defineProperty(services, name, { value, writable: true, enumerable: true }),
  });
}
