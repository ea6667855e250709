import { expect, test } from 'vitest';
import { standInPrograms } from '../../tests/support/stand-in-programs.ts';
import { findBrowser } from './find-browser.ts';

test('agents and the window both find a browser that lies only on the search path', () => {
  const folder = standInPrograms({ 'google-chrome': '', chromium: '' });
  const env = { PATH: `bin:${folder}` };
  expect(findBrowser(env)?.name).toBe('Google Chrome');
  expect(findBrowser(env, 'Chromium')).toEqual({ name: 'Chromium', path: `${folder}/chromium` });
});
