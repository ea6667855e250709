import { onboardingMethods } from '../../../common/methods/onboarding.ts';
import { settingsMethods } from '../../../common/methods/settings.ts';
import { systemMethods } from '../../../common/methods/system.ts';
import { providerAddresses } from '../../security/moves-keys.ts';
import { registrar } from '../registrar.ts';
import { getUiState, saveDraft } from './drafts.ts';
import { subscribe, unsubscribe } from './events.ts';
import { getIdMoves, getResources, getRoot, getSpeechLanguage, getSystemInfo, getTheme } from './facts.ts';
import { getMovedData, resetOnboarding, startOnboarding } from './onboarding.ts';
import { getRestartReadiness, getRestoreStatus, prepareRestart, restartRuntime } from './restart.ts';
import { getSecurityLog, getSettings, updateSettings } from './settings.ts';
import { install, update } from './update.ts';

export const registerSystemRpc = registrar(systemMethods, {
  'system.info': { agent: 'open', script: true, colleague: 'member', run: getSystemInfo },
  'system.idMoves': { agent: 'open', colleague: 'member', run: getIdMoves },
  'system.resources': { agent: 'open', secure: true, run: getResources },
  'system.root': { agent: 'open', secure: true, run: getRoot },
  'system.restartReadiness': { agent: 'open', secure: true, run: getRestartReadiness },
  'system.prepareRestart': { agent: 'setup', secure: true, run: prepareRestart },
  'system.restoreStatus': { agent: 'open', secure: true, run: getRestoreStatus },
  'system.restartRuntime': { agent: 'setup', secure: true, run: restartRuntime },
  'system.install': { agent: 'setup', secure: true, run: install },
  'system.update': { agent: 'setup', secure: true, run: update },

  'events.subscribe': { agent: 'open', script: true, colleague: 'member', external: true, run: subscribe },
  'events.unsubscribe': { agent: 'open', script: true, colleague: 'member', external: true, run: unsubscribe },

  'todos.speechLanguage': { agent: 'open', run: getSpeechLanguage },
  'theme.get': { agent: 'open', colleague: 'member', run: getTheme },

  'ui.state': { agent: 'open', colleague: 'member', run: getUiState },
  // What stands in their input, the person sends as their own words.
  'ui.saveDraft': { agent: 'person', lasts: false, run: saveDraft },
});

export const registerSettingsRpc = registrar(settingsMethods, {
  'settings.get': { agent: 'open', colleague: 'member', run: getSettings },
  'settings.update': {
    agent: (patch) => ('security' in patch ? 'person' : 'setup'),
    lasts: (patch) =>
      ['security', 'pwa', 'devices'].some((section) => section in patch) || providerAddresses(patch).length > 0,
    run: updateSettings,
  },
  'settings.securityLog': { agent: 'open', run: getSecurityLog },
});

export const registerOnboardingRpc = registrar(onboardingMethods, {
  'onboarding.reset': { agent: 'setup', secure: true, run: resetOnboarding },
  'onboarding.movedData': { agent: 'setup', secure: true, run: getMovedData },
  'onboarding.start': { agent: 'setup', secure: true, run: startOnboarding },
});
