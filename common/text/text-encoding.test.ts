import { expect, test } from 'vitest';
import { encodingOf } from './text-encoding.ts';

test.each([
  ['utf-8', 'Müller, 张伟', Buffer.from('Müller, 张伟').toString('hex')],
  ['windows-1252', 'Müller;Zürich', '4dfc6c6c65723b5afc72696368'],
  ['windows-1252', 'François – 10 €', '4672616ee76f697320962031302080'],
  ['windows-1250', '50 zł; Łódź', '3530207ab33b20a3f3649f'],
  ['windows-1250', 'Dvořák', '44766ff8e16b'],
  ['windows-1254', 'İpek Yılmaz;Eskişehir', 'dd70656b2059fd6c6d617a3b45736b69fe65686972'],
  ['windows-1251', 'Привет', 'cff0e8e2e5f2'],
  ['windows-1253', 'Γιώργος', 'c3e9fef1e3eff2'],
  ['windows-1255', 'דוד;תל אביב', 'e3e5e33bfaec20e0e1e9e1'],
  ['windows-1256', 'أحمد;القاهرة', 'c3cde3cf3bc7e1dec7e5d1c9'],
  ['gb18030', '张伟;上海', 'd5c5ceb03bc9cfbaa3'],
  ['big5', '陳小明;臺北', 'b3afa470a9fa3bbb4fa55f'],
  ['shift_jis', '山田サトウ', '8e529363835483678345'],
  ['euc-kr', '김민수;서울', 'b1e8b9cebcf63bbcadbfef'],
  ['utf-16le', '\uFEFFé', 'fffee900'],
  ['utf-16be', '\uFEFFé', 'feff00e9'],
  ['utf-8', 'cut: 张', '6375743a20e5bca0e4'],
  [undefined, '', 'ff00fe01'],
  [undefined, '', '01020304fa'],
])('%s is known by the bytes of %j', (encoding, text, hex) => {
  const bytes = Buffer.from(hex, 'hex');
  expect(encodingOf(bytes)).toBe(encoding);
  if (encoding && encoding !== 'windows-1252')
    expect(new TextDecoder(encoding, { ignoreBOM: true }).decode(bytes, { stream: true })).toBe(text);
});
