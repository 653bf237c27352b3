import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { inflateSync } from 'node:zlib';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { mergeLogs } from './mergeLogs';

const unpack = (text: string) => inflateSync(Buffer.from(text, 'base64'));

/** Two lines were stored; a long third change was still being written when the program ended. */
const DATABASE = unpack('eNoLDvTJLElVSMsvyk0sUTBmYGJgYmJwUFBgYGBghGJKACODXjIjL4jFxDAKBiEAAEX8Blk=');
const LOG = unpack(
  'eNrt1ntIU1EcB/B77+Z06jZfc/MxvWhCxbTFSon+cGqjIkF8kBWpmc4sNaFdciGZU0zLgSRkDyzFojRXRKSJ4guqPxb+' +
    '5yOspHxDT9DI1D+6cwin/VF/dTjk78uPH9zDPYfLPZ/LuTEXRBVU5KSSohjKnhZBXm92XP/P+u2ijgRbaA8/RKPjX6ab' +
    'Ss+tui6nJiee5AxsXvGZomyO1fKzGYbSsSzlWMixmCP2+UKn67+FoaJyaIn9Znqc4guCLZtokUImo3dx2ccLDRzHJKTo' +
    '49L0bFpcfKKe5TabWM5g4ras7/O6ixXVQIQm9qObhHLafchGy28uNKrFiFsazyzHt7xA8QXZGPGgmdA5q3W6q3yuvdnZ' +
    'hVXufkodG662u2DoWd4F3yD/KwXGQaHbwlNwdiFA/y8GmsX7z4ZPrZ0jAsrkcGHC96QVBQJBVcZs44OZRxbo/7r/0YUQ' +
    'dXFiIqynMqvLvHaOUPWUvchIRYEQxGDr/At3QV1E7vB7qa4ZmCHRhQu4wOlChLpYee2vyXxGvyHRhQhc4HThirqI3q3r' +
    'XB1c/kSiC1dwgdOFG+pCquu7Uj6S/pREF27gAqcLMeoipk06NqoTTZDoQgwucLpwR11YjAqz/tiPvSS6cAcXOF14oC5o' +
    'ZbslPEd2h0QXHuACpwtP1EVbsbGvjr6cTKILT3CB04UEdfG4u+3t58nSFBJdSMAFThdS1MVE1WAJbax7QqILKbjA6UKG' +
    'urh5/ZIh2ljLkehCBi5wuvBCXeyL0FbX7EkaItGFF7jA6cIbdSGRf/dZCqM+kOjCG1zgdOGDupi3NSc27MytJtGFD7jA' +
    '6cIXdfE1YyZ+28XnJhJd+IILnC78UBf3WxtUN3pva0h04QcucLqQoy6OlAUvjBSdtpHoQg4ucLrwR11cy/829Crd6kui' +
    'C39wgdOFAnWRLj5wqLIjt4lEFwpwgdOFEnUxPNY/XqJpOE+iCyW4wOkiAHWRcPTu/OJQTSaJLgLABU4XgaiLltaySmPS' +
    'VBSJLgLBBU4XQaiLkdaHZkttyHsSXQSBC5wuglEXNuHh1Ksv7gWQ6CIYXOB0oUJdaMeWMs3qre9IdKECFzhdhKAuCoc7' +
    '80cPjmpJdBECLrD1XxRzzT0=',
);
/** What SQLite itself makes of them. */
const MERGED = unpack(
  'eNoLDvTJLElVSMsvyk0sUTBmYGJgYmJwUFBgYAAyIRgGGIGYBY1PCDAx6CUz8oIUM95iAKJRQDegwsgmzs/PaFmSmJST' +
    'WlLC5Bzk6hjiqhDi6OTjqlCiUaFQklpRogmKGybGZwyMn4HEKBimgJuJSf75mjVPdvU8X72AmxHC2dEA5AAAIaIidQ==',
);

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'inkloom-home-'));
  writeFileSync(join(home, 'a.sqlite'), DATABASE);
});
afterEach(() => rmSync(home, { recursive: true }));

test('what was stored goes into the database, and what was not is dropped', async () => {
  writeFileSync(join(home, 'a.sqlite-wal'), LOG);
  await mergeLogs(home);
  expect(readFileSync(join(home, 'a.sqlite')).equals(MERGED)).toBe(true);
  expect(existsSync(join(home, 'a.sqlite-wal'))).toBe(false);
});

test('a log that cannot be read is left to the program', async () => {
  const log = Buffer.from(LOG);
  log.writeUInt8(7, 12);
  writeFileSync(join(home, 'a.sqlite-wal'), log);
  await mergeLogs(home);
  expect(readFileSync(join(home, 'a.sqlite')).equals(DATABASE)).toBe(true);
  expect(existsSync(join(home, 'a.sqlite-wal'))).toBe(true);
});
