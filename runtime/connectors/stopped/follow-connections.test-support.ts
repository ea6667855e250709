import { onTestFinished } from 'vitest';
import type { Services } from '../../services.ts';
import { connectionWatches } from '../../start/build-network.ts';
import { TelegramBridge } from '../telegram/telegram-bridge.ts';
import { StoppedConnections } from './stopped-connections.ts';

/** As in a started runtime. */
export function followConnections(services: Services, telegram = new TelegramBridge(services)): StoppedConnections {
  const stopped = new StoppedConnections(services, connectionWatches(services, telegram));
  stopped.start();
  onTestFinished(() => stopped.stop());
  return stopped;
}
