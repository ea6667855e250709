import { themes } from '../../../../common/settings/choices.ts';
import { settingPatterns } from '../../../../common/settings/patterns.ts';
import {
  defaultPreferences as defaults,
  sidebarWidthRange,
  workspaceWidthRange,
} from '../../../../common/settings/settings.ts';
import {
  alsoOverHttp,
  choice,
  isLine,
  list,
  matches,
  ownAsBefore,
  ownFreely,
  section,
  staysFreely,
  toggle,
  wholeNumber,
} from './builders.ts';

export const preferences = section({
  key: 'preferences',
  title: 'Preferences – how the app looks and behaves',
  keys: [
    ...alsoOverHttp([
      choice(
        'theme',
        ownAsBefore,
        'The colours of the app; system = light or dark as your device is',
        themes,
        defaults.theme,
      ),
      toggle('sidebarOpen', staysFreely, 'Show the sidebar with your chats', defaults.sidebarOpen),
      wholeNumber('sidebarWidth', staysFreely, 'Width of the sidebar', {
        ...sidebarWidthRange,
        allowed: 'pixels',
        default: defaults.sidebarWidth,
      }),
      toggle(
        'workspaceOpen',
        staysFreely,
        'Show the side pane with the browser, files and notes',
        defaults.workspaceOpen,
      ),
      wholeNumber('workspaceWidth', staysFreely, 'Width of the side pane', {
        ...workspaceWidthRange,
        allowed: 'pixels',
        default: defaults.workspaceWidth,
      }),
      toggle(
        'enterSends',
        ownAsBefore,
        'Enter sends your message; false = Enter starts a new line',
        defaults.enterSends,
      ),
    ]),
    toggle('openAtLogin', ownAsBefore, 'Start Tamsel when you sign in to this PC', defaults.openAtLogin),
    toggle(
      'autoDownloadUpdates',
      ownAsBefore,
      'Download new versions of Tamsel without asking',
      defaults.autoDownloadUpdates,
    ),
    toggle(
      'keepPcAwake',
      ownFreely,
      'Keep this PC from going to sleep while the agents have work',
      defaults.keepPcAwake,
    ),
    toggle(
      'memoryAwareTurns',
      staysFreely,
      'Let new agent turns wait while this PC is short of memory',
      defaults.memoryAwareTurns,
    ),
    ...alsoOverHttp([
      list('navOrder', ownFreely, "The order of the places in the navigation; null = the app's own order", {
        maxItems: 20,
        expected: 'a list of up to 20 destination keys such as "tasks"',
        grows: false,
        accepts: matches(settingPatterns.navKey),
        items: { pattern: settingPatterns.navKey.source },
      }),
      list(
        'declinedLogins',
        ownFreely,
        'AI logins found on your PCs that you declined; delete one here to be offered it again',
        {
          maxItems: 100,
          expected: 'a list of up to 100 login keys such as "codex:default"',
          grows: true,
          accepts: (value) => value !== '' && isLine(200)(value),
          items: { minLength: 1, maxLength: 200 },
        },
      ),
    ]),
  ],
});
