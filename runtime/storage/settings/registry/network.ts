import { normalizeRelayUrl } from '../../../../common/devices/relay-url.ts';
import { bindModes, peerModes } from '../../../../common/settings/choices.ts';
import { settingPatterns } from '../../../../common/settings/patterns.ts';
import { choice, expecting, list, matches, section, staysFreely, text, toggle, wholeNumber } from './builders.ts';

const relayAddress = 'a relay address (wss://…) or empty';

export const pwa = section({
  key: 'pwa',
  title: 'Web app – Tamsel on your phone and in a browser',
  keys: [
    toggle('enabled', staysFreely, 'The web app has been switched on for your phones and browsers', false),
    choice(
      'bind',
      staysFreely,
      'From where the web app can be reached: localhost = only this PC, lan = your local network too, tailscale = your Tailscale network too',
      bindModes,
      'localhost',
    ),
  ],
});

export const devices = section({
  key: 'devices',
  title: 'Devices – how your other PCs and phones link to this PC',
  keys: [
    choice(
      'peer',
      staysFreely,
      'From where other devices may link directly: lan = your local network, tailscale = your Tailscale network, off = nowhere',
      peerModes,
      'lan',
    ),
    wholeNumber('peerPort', staysFreely, 'The port on which this PC takes those links', {
      min: 0,
      max: 65535,
      allowed: '0 = a free port',
      default: 47812,
    }),
    toggle('findable', staysFreely, 'Other devices can find this PC by its ID and ask to join; null = on'),
    toggle('rtc', staysFreely, 'Devices that met at the meeting server try a direct connection; null = on'),
    toggle(
      'wakeHelper',
      staysFreely,
      'While Tamsel is closed, a small helper waits so that another device and scheduled work can start it again; null = on',
    ),
    text(
      'relay',
      staysFreely,
      'The meeting server, where devices in different networks find each other; empty or null = none',
      300,
      {
        allowed: relayAddress,
        check: expecting(
          relayAddress,
          (value) => value === '' || (typeof value === 'string' && normalizeRelayUrl(value) === value),
        ),
      },
    ),
    list(
      'stun',
      staysFreely,
      'STUN servers, which tell this PC its public address for a direct connection; null = the built-in list',
      {
        maxItems: 4,
        expected: 'up to 4 "stun:host:port" addresses, or [] (none)',
        grows: false,
        accepts: matches(settingPatterns.stun),
        items: { pattern: settingPatterns.stun.source },
      },
    ),
  ],
});
