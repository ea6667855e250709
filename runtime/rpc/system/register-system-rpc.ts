import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { addDraftMethods } from './drafts.ts';
import { addEventMethods } from './events.ts';
import { addFactMethods } from './facts.ts';
import { addRestartMethods } from './restart.ts';
import { addSettingsMethods } from './settings.ts';
import { addSpeechLanguage } from './speech-language.ts';
import { addUpdateMethods } from './update.ts';

export function registerSystemRpc(registry: RpcRegistry): void {
  addFactMethods(registry);
  addRestartMethods(registry);
  addUpdateMethods(registry);
  addEventMethods(registry);
  addSpeechLanguage(registry);
  addSettingsMethods(registry);
  addDraftMethods(registry);
}
