import type { SystemInfo } from '../../../common/records/system-info.ts';
import type { Portability } from '../../backup/portability.ts';
import type { TelegramBridge } from '../../connectors/telegram/telegram-bridge.ts';
import type { DeviceNetwork } from '../../devices/device-network.ts';
import type { Onboarding } from '../first-run/onboarding.ts';
import type { StaticUi } from '../http/static/static-ui.ts';

/** What handlers reach beside the services: the parts made with the network side. */
export interface RpcExtras {
  onboarding: Onboarding;
  system: {
    info(): SystemInfo;
    resources(): object;
    restartReadiness(): { ready: boolean; reasons: string[] };
    /** `why` no restart comes after all. */
    prepareRestart(cancel: boolean, to?: string, why?: string): Promise<void>;
  };
  portability: Portability;
  ui: StaticUi;
  bridges: TelegramBridge;
  network: DeviceNetwork;
}
