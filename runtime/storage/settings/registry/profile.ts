import { settingPatterns } from '../../../../common/settings/patterns.ts';
import { isValidZone } from '../../../../common/time/zone.ts';
import { maxCompanyName, maxOwnName } from '../../../../common/written-limits.ts';
import { asBeforeFreely, expecting, matches, patterned, section, sharedFreely, text } from './builders.ts';

const maxZoneLength = 64;

export const profile = section({
  key: 'profile',
  title: 'Profile – you and your company',
  keys: [
    // Of name and picture, these are the owner's: a partner's stand in their own entry (`partners-page.ts`).
    text('name', asBeforeFreely, 'Your name, as the agents and your colleagues call you', maxOwnName, { default: '' }),
    text(
      'company',
      asBeforeFreely,
      "Your company's name, shown in the window title and to devices that ask to join",
      maxCompanyName,
      {
        default: '',
      },
    ),
    text(
      'avatarFileId',
      asBeforeFreely,
      'Your picture: the id of a stored file, set when you choose a picture in Settings',
      80,
    ),
    patterned(
      'language',
      asBeforeFreely,
      'The language the agents write and speak with you',
      settingPatterns.language,
      'a language code like "en" or "de"',
      { default: 'en' },
    ),
    text('timezone', asBeforeFreely, 'The time zone of your schedules, working hours and quiet hours', maxZoneLength, {
      allowed: 'an IANA time zone such as "Europe/Berlin"',
      default: (context) => context.timezone,
      check: expecting(
        'an IANA time zone',
        (value) => typeof value === 'string' && value.length <= maxZoneLength && isValidZone(value),
      ),
    }),
    text(
      'notes',
      sharedFreely,
      'How you want to be spoken to; every agent reads this, and the agents keep it current',
      600,
      {
        check: expecting('text up to 600 characters', matches(/^[^\x00-\x08\x0b-\x1f]{0,600}$/)),
      },
    ),
  ],
});
