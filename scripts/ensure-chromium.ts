// The page's tests need a browser.
import { findChromium } from './find-chromium.ts';
import { installPackages } from './install-packages.ts';

if (!findChromium()) {
  const wanted = 'The tests need Chromium or Chrome. Install one, or set CHROMIUM to its path.';
  installPackages(['chromium', 'chromium-headless-shell', 'fonts-dejavu-core'], wanted);
}
