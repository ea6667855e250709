import type { Bridge } from '../../../common/records/bridge.ts';
import { guarded } from '../../../machine/log/log.ts';
import { plainToken } from './connect/bot-tokens.ts';
import { botIdOf } from './polling/telegram-streams.ts';
import type { TelegramBridge } from './telegram-bridge.ts';

export const noToken = 'The bot token is missing in the vault. Connect again.';

/** Stored bridges go on reading where they stopped, so what was written meanwhile still arrives. */
export async function resumeBridges(telegram: TelegramBridge): Promise<void> {
  const { services, api, store, states, signal, kind } = telegram;
  const found: { id: string; botId: string; token: string; offset: number }[] = [];
  const stored = () => store.list().filter((bridge) => bridge.kind === kind);
  for (const secretId of new Set(stored().map((bridge) => bridge.secretId))) {
    const token = await plainToken(services.secrets, { secretId }, api.host).catch(() => undefined);
    if (signal.aborted) return;
    for (const bridge of stored().filter((each) => each.secretId === secretId)) {
      const { id } = bridge;
      states.announce(bridge);
      if (token) found.push({ id, botId: botIdOf(token), token, offset: readFrom(bridge) ?? -1 });
      else states.set(id, 'error', noToken, true);
    }
  }
  for (const { id, botId, token } of found) {
    const offset = Math.max(...found.filter((each) => each.botId === botId).map((each) => each.offset));
    const track = () => telegram.track(id, token, offset < 0 ? undefined : offset);
    guarded(services.log, 'telegram bridge not resumed', track, { bridgeId: id });
  }
}

/** The next update that the bridge asks for, where it has read any. */
export function readFrom({ cursor = '' }: Bridge): number | undefined {
  return /^\d+$/.test(cursor) ? Number(cursor) : undefined;
}
