import { settingPatterns } from '../../../../common/settings/patterns.ts';
import { asBeforeFreely, isLine, list, patterned, section, sharedFreely, text, toggle } from './builders.ts';

export const calendar = section({
  key: 'calendar',
  title: 'Calendars – your own app registrations for signing in at Google and Microsoft',
  optional: true,
  keys: [
    patterned(
      'googleClientId',
      asBeforeFreely,
      'Your own app at Google, for connecting Google Calendar',
      settingPatterns.googleClientId,
      'a Google OAuth client id',
    ),
    text(
      'googleSecretId',
      asBeforeFreely,
      "The id under which Tamsel stores that app's client secret – never the secret itself",
      80,
    ),
    patterned(
      'microsoftClientId',
      sharedFreely,
      'Your own app at Microsoft, for connecting Outlook calendars',
      settingPatterns.microsoftClientId,
      'a Microsoft app (client) id, a GUID',
    ),
    list('googleBlocks', sharedFreely, 'The calendars that Tamsel made in your Google accounts for your own entries', {
      maxItems: 10,
      expected: 'a list of up to 10 calendar ids',
      grows: false,
      accepts: (value) => value !== '' && isLine(200)(value),
      items: { minLength: 1, maxLength: 200 },
    }),
  ],
});

export const apps = section({
  key: 'apps',
  title: 'Connected apps',
  optional: true,
  keys: [
    toggle(
      'resultProjection',
      sharedFreely,
      'Use the connectors that have resultProjection rules in connectors/mcp.json, which limit the fields that agents see of their results',
      false,
    ),
  ],
});
