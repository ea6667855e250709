import { expect, test } from 'vitest';
import { withPictures } from './page-pictures.ts';

test.each<[string, string]>([
  ['<IMG alt="a > b" SRC = a&amp;b.png>', '<IMG alt="a > b" SRC="[a&amp;b.png]">'],
  ["<img src='x y.png'/>", '<img src="[x y.png]"/>'],
  ['<source srcset="a.png 1x, b.png 2x">', '<source srcset="[a.png] 1x, [b.png] 2x">'],
  ['<svg><image xlink:href="a.svg"/></svg>', '<svg><image xlink:href="[a.svg]"/></svg>'],
  ['<p style="background: url(&quot;a.png&quot;) red">', '<p style="background: url(&quot;[a.png]&quot;) red">'],
  [
    `<style>p { content: "url(no)"; background: url( a.png ) } /* url(no) */</style><img src=b>`,
    `<style>p { content: "url(no)"; background: url("[a.png]" ) } /* url(no) */</style><img src="[b]">`,
  ],
  ['<!--><img src=a><!-- <img src=no> --><a src=no>', '<!--><img src="[a]"><!-- <img src=no> --><a src=no>'],
  ['<script>"<img src=no>"</script><img src=a', '<script>"<img src=no>"</script><img src="[a]"'],
  ['<title><img src=no>', '<title><img src=no>'],
])('the pictures in %s', (html, expected) => {
  expect(withPictures(html, (address) => `[${address}]`)).toBe(expected);
});

/** Gone through again for each of its pieces, it would hold up the company for hours. */
test.each([
  '<!--',
  '<img src="',
  '<style>url(',
  '<style>/*',
  '<style>"\\',
  "<a b=' ",
  '<img srcset=",',
  '<a ',
  '<style ',
])('a page of nothing but %j', (piece) => {
  for (const page of [piece.repeat(300_000), piece + ' ,'.repeat(1_000_000)]) {
    expect(withPictures(page, () => undefined).length).toBe(page.length);
  }
});
