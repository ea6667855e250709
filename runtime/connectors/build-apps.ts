import { notBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';
import type { ConnectedApps } from './connected-apps.ts';

export function buildApps(_services: Services, _options: { version: string }): ConnectedApps {
  return notBuilt('apps');
}
