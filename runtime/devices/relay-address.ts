import { normalizeRelayUrl } from '../../common/devices/relay-url.ts';
import { normalizeHost } from '../../common/web-hosts.ts';
import { isLoopback } from '../net/incoming/addresses.ts';
import type { Services } from '../services.ts';

/** The company's meeting server. A test reaches only one on this computer. */
export function relayAddress({ settings, outside }: Pick<Services, 'settings' | 'outside'>): string | undefined {
  const url = normalizeRelayUrl(settings.get().devices.relay ?? outside.addresses.meetingServer ?? '');
  if (!url || !outside.env.OSTREL_TEST_DATA) return url;
  const host = normalizeHost(new URL(url).hostname);
  return host === 'localhost' || isLoopback(host) ? url : undefined;
}
