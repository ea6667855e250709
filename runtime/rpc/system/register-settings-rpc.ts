import { settingsMethods } from '../../../common/methods/settings.ts';
import { registrar } from '../registrar.ts';
import { getSecurityLog, getSettings, updateSettings } from './settings.ts';

export const registerSettingsRpc = registrar(settingsMethods, {
  'settings.get': { agent: 'open', person: 'member', run: getSettings },
  'settings.update': { agent: (patch) => ('security' in patch ? 'person' : 'setup'), run: updateSettings },
  'settings.securityLog': { agent: 'open', run: getSecurityLog },
});
