import { expect, test } from 'vitest';
import { textLanguage } from './text-language.ts';

test.each([
  ['das ist nicht gut', undefined, 'de'],
  ['ok ok', undefined, undefined],
  ['the Straße is not here', undefined, 'de'],
  ['this is the end', 'de-AT', 'en'],
  ['Das ist nicht gut', 'de-AT', 'de-AT'],
  ['Ok.', 'de', 'de'],
  ['Mötet är klart, vi ses i morgon', 'sv', 'sv'],
  ['Spotkanie jest jutro o 15:30, pamiętaj', 'en', 'pl'],
  ['Toplantı yarın saat üçte', 'en', 'tr'],
  ['请打开 Settings 页面', 'en', 'zh'],
  ['来週の会議', 'en', 'ja'],
  ['東京', 'ja', 'ja'],
  ['الاجتماع غدًا', 'en', 'ar'],
  ['جلسه فردا است', 'fa', 'fa'],
  ['Встреча завтра', 'en', 'ru'],
  ['Зустріч завтра, її переніс Їжак', 'en', 'uk'],
  ['Ask Иван about 会议', 'en', 'en'],
  ['회의는 내일입니다', 'en', 'ko'],
])('%j with %s as the usual language is in %s', (text, usual, language) => {
  expect(textLanguage(text, usual)).toBe(language);
});
