import { expect, test } from 'vitest';
import { fromBase64Url, toBase64Url } from '../../../machine/encodings.ts';
import { encryptPush } from './encrypt-push.ts';

const browser = {
  p256dh: fromBase64Url('BCVxsr7N_eNgVRqvHtD0zTZsEc6-VV-JvLexhqUzORcxaOzi6-AYWXvTBHm4bjyPjs7Vd8pZGH6SRpkNtoIAiw4'),
  auth: fromBase64Url('BTBZMqHH6r4Tts7J_aSIgg'),
};

test('the example of RFC 8291 comes out byte for byte', () => {
  const chosen = {
    privateKey: fromBase64Url('yfWPiYE-n46HLnH0KqZOF1fJJU3MYrct3AELtAQ-oRw'),
    salt: fromBase64Url('DGv6ra1nlYgDCS1FRnbzlw'),
  };
  expect(toBase64Url(encryptPush(Buffer.from('When I grow up, I want to be a watermelon'), browser, chosen))).toBe(
    'DGv6ra1nlYgDCS1FRnbzlwAAEABBBP4z9KsN6nGRTbVYI_c7VJSPQTBtkgcy27mlmlMoZIIgDll6e3vCYLocInmYWAmS6TlzAC8wEqKK6PBru3jl7A_yl95bQpu6cVPTpK4Mqgkf1CXztLVBSt2Ks3oZwbuwXPXLWyouBWLVWGNWQexSgSxsj_Qulcy4a-fN',
  );
});

test('a message is one record of 4096 bytes at most', () => {
  expect(encryptPush(Buffer.alloc(3993), browser)).toHaveLength(4096);
  expect(() => encryptPush(Buffer.alloc(3994), browser)).toThrow('Push payload too large');
});
