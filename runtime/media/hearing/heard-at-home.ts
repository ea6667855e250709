import { OstrelError } from '../../../common/errors.ts';
import { listenOptions } from '../../models/helper-calls/listen-options.ts';
import type { Services } from '../../services.ts';
import { mediaRoute } from '../making/routes/media-route.ts';
import { planLoginAccount } from './plan-login.ts';
import type { SttWayName } from './stt-ways.ts';
import { listenerReady, loginWay, sttWays } from './stt-ways.ts';

/** For a recording that stays at home, where nothing can hear it. `elsewhere`: what would, if the person lets it. */
export function unheardAtHome(services: Services): OstrelError {
  const elsewhere = hearerElsewhere(services);
  const text =
    'This recording is for an agent that works at home, and no model at home can hear it. Download a speech model or choose who hears recordings: Settings › Models › Speech to text.';
  return new OstrelError('unavailable', text, { details: { setup: true, ...(elsewhere && { elsewhere }) } });
}

function hearerElsewhere(services: Services): string | undefined {
  const route = mediaRoute(services, 'stt');
  const names: Record<SttWayName, () => string | undefined> = {
    plan: () => planLoginAccount(services) && 'ChatGPT',
    listener: () => (listenerReady(services) ? listenOptions(services).models[0]?.name : undefined),
    login: () => loginWay(services, route)?.login.source,
    service: () => route.choice && services.accounts.get(route.choice.accountId)?.label,
    local: () => undefined,
  };
  return sttWays(services, route)
    .map((way) => names[way]())
    .find(Boolean);
}
