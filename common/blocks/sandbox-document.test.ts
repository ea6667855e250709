import { expect, test } from 'vitest';
import { sandboxDocument } from './sandbox-document.ts';

test.each([
  ['<p>Hi</p>', '<!doctype html><html><head>@</head><body><p>Hi</p></body></html>'],
  ['<html><!-- <head> -->', '<!doctype html><html><head>@<html><!-- <head> -->'],
  ['<html><script>first()</script><head>', '<!doctype html><html><head>@<html><script>first()</script><head>'],
])('the library goes into the head of %j', (html, page) => {
  const script = '<script>say("$&<\\/SCRIPT>")</script>';
  const meta = '<meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1">';
  expect(sandboxDocument(html, 'say("$&</SCRIPT>")')).toBe(page.split('@').join(meta + script));
});
