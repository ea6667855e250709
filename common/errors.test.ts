import { expect, test } from 'vitest';
import { errorData } from './error-data.ts';
import { OstrelError } from './errors.ts';
import { ModelCallError } from './models/model-call-error.ts';

const internal = { code: 'internal', message: 'Something went wrong. It was logged.' };
const systemError = (fields: object) => Object.assign(new Error('raw'), fields);

test.each([
  [
    new OstrelError('rate_limited', 'Later.', { retryAfterMs: 5, cause: 'private' }),
    { code: 'rate_limited', message: 'Later.', retryAfterMs: 5 },
  ],
  [
    { code: 'not_found', message: 'Gone.', details: { from: 'a peer' } },
    { code: 'not_found', message: 'Gone.' },
  ],
  [
    systemError({ code: 'ENOENT', path: '/a' }),
    { code: 'not_found', message: 'No file or folder at /a. Check the path and its spelling.' },
  ],
  [
    systemError({ code: 'EBUSY', path: 'C:\\a.xlsx' }),
    { code: 'forbidden', message: 'Another program uses C:\\a.xlsx. Close it there, then try again.' },
  ],
  [
    systemError({ code: 'EROFS' }),
    { code: 'forbidden', message: 'This path is on a read-only disk. Use a path in the workspace folder instead.' },
  ],
  [
    systemError({ code: 'SQLITE_FULL' }),
    { code: 'internal', message: 'The disk is full. Free some space, then try again.' },
  ],
  [
    systemError({ code: 'SQLITE_IOERR_WRITE' }),
    { code: 'internal', message: 'The disk reports errors. Check that it is connected and well, then try again.' },
  ],
  [
    systemError({ code: 'EMFILE', syscall: 'spawn git' }),
    { code: 'internal', message: 'Too many files are open on this PC. Close some programs, then try again.' },
  ],
  [systemError({ code: 'ENOENT', syscall: 'spawn git' }), internal],
  [new ModelCallError({ code: 'timeout', message: 'Slow.' }), internal],
  [{ code: 'teapot', message: 'private' }, internal],
  [null, internal],
])('errorData of %o', (thrown, expected) => {
  expect(errorData(thrown)).toStrictEqual(expected);
});
