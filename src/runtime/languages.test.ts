import { expect, test } from 'vitest';
import { languageSwitch } from './languages.ts';

test.each([
  [{ LANG: 'pt_BR.UTF-8' }, ['--accept-lang=pt-BR,pt,en-US,en']],
  [{ LANG: 'en_US.UTF-8', LC_ALL: 'de' }, ['--accept-lang=de,en-US,en']],
  [{ LANG: 'pt_BR.UTF-8', LC_MESSAGES: 'en_GB.UTF-8' }, []],
  [{ LANG: 'C.UTF-8' }, []],
  [{}, []],
])('%j', (env, switches) => expect(languageSwitch(env)).toEqual(switches));
