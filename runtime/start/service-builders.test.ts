import { expect, onTestFinished, test } from 'vitest';
import { testServices } from '../../tests/support/test-services.ts';
import type { Services } from '../services.ts';
import { serviceBuilders } from './service-builders.ts';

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

function noteEarlyReads(services: Services, name: string, early: string[]): void {
  Object.defineProperty(services, name, {
    configurable: true,
    get: () => void early.push(name),
    set: (value) => Object.defineProperty(services, name, { value, writable: true, enumerable: true }),
  });
}
