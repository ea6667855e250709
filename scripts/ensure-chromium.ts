// The page's tests need a browser. Where this script may install one (root on Debian) it does; elsewhere it says how.
import { execSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { findChromium } from './find-chromium.ts';

if (!findChromium()) {
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) {
    console.error('The tests need Chromium or Chrome. Install one, or set CHROMIUM to its path.');
    process.exit(1);
  }
  const packages = 'chromium chromium-headless-shell fonts-dejavu-core';
  execSync(`apt-get update && apt-get install -y --no-install-recommends ${packages}`, {
    stdio: 'inherit',
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
}
