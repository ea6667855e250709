import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { asObject } from '../../../../common/json.ts';
import { changeSettings, merged } from '../../chromium/profile.ts';

const refused = 2;

/** A website may ask the person for their microphone, camera, screen and for notices, and for nothing else. */
const neverAsked = [
  'bluetooth_guard',
  'bluetooth_scanning',
  'clipboard',
  'file_system_write_guard',
  'geolocation',
  'hid_guard',
  'idle_detection',
  'local_fonts',
  'local_network',
  'local_network_access',
  'loopback_network',
  'midi',
  'midi_sysex',
  'nfc',
  'sensors',
  'serial_guard',
  'usb_guard',
  'vr',
  'ar',
  'window_placement',
];

const settings = {
  // What the app has itself: downloads, and the language of the person.
  translate: { enabled: false },
  download_bubble: { partial_view_enabled: false },
  profile: {
    default_content_setting_values: Object.fromEntries(neverAsked.map((name) => [name, refused])),
  },
};

/** Before the browser starts. */
export function settleProfile(profile: string): void {
  changeSettings(profile, (before) => {
    // Found again, our extension would load twice, and the second time closes the pages of the first.
    const extensions = { ...asObject(before.extensions), settings: {} };
    return merged({ ...before, extensions }, settings);
  });
}

/**
 * An extension: its page may ask the browser for what the browser's tools don't tell, and its script runs beside each
 * website. Gives its folder.
 */
export function writeHomePage(profile: string, websiteScript: string): string {
  const folder = join(profile, 'tamsel-home');
  mkdirSync(folder, { recursive: true });
  const permissions = {
    permissions: ['tabs', 'debugger', 'webRequest', 'webRequestAuthProvider', 'browsingData'],
    host_permissions: ['<all_urls>'],
  };
  const everywhere = { matches: ['<all_urls>'], all_frames: true, match_origin_as_fallback: true };
  const scripts = [{ ...everywhere, js: ['website.js'], run_at: 'document_start' }];
  const manifest = { manifest_version: 3, name: 'Tamsel', version: '1', ...permissions, content_scripts: scripts };
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
  writeFileSync(join(folder, 'home.html'), '<!doctype html><title>Tamsel</title>');
  writeFileSync(join(folder, 'website.js'), websiteScript);
  return folder;
}
