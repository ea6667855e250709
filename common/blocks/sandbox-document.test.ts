import { expect, test } from 'vitest';
import { sandboxDocument } from './sandbox-document.ts';

test.each([
  ['<p>Hi</p>', '<!doctype html><html><head>@</head><body><p>Hi</p></body></html>'],
  [' <!DOCTYPE html>\n<html lang="de"><HEAD id=h><title>', ' <!DOCTYPE html>\n<html lang="de"><HEAD id=h>@<title>'],
  ['<html><header>Hi</header>', '<html><head>@</head><header>Hi</header>'],
])('the library goes into the head of %j', (html, page) => {
  const script = '<script>say("$&<\\/SCRIPT>")</script>';
  const meta = '<meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1">';
  expect(sandboxDocument(html, 'say("$&</SCRIPT>")')).toBe(page.split('@').join(meta + script));
});
