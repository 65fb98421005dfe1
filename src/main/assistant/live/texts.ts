import { sentences } from '../../common/sentences.ts';

export const say = sentences({
  busy: { en: 'A live session is already starting.', pt: 'Uma sessão ao vivo já está iniciando.' },
  disabled: {
    en: 'Halvek live is disabled in the settings.',
    pt: 'O Halvek ao vivo está desativado nas configurações.',
  },
  noKey: {
    en: 'Halvek live needs an OpenAI API key (settings or OPENAI_API_KEY).',
    pt: 'O Halvek ao vivo precisa de uma chave da OpenAI (configurações ou OPENAI_API_KEY).',
  },
  stopped: { en: 'Halvek live was stopped while connecting.', pt: 'O Halvek ao vivo foi parado enquanto conectava.' },
  timedOut: {
    en: 'Connection to the Realtime API timed out after {{ms}} ms.',
    pt: 'A conexão com a Realtime API expirou após {{ms}} ms.',
  },
  unreachable: {
    en: 'Could not connect to the OpenAI Realtime API.',
    pt: 'Não foi possível conectar à Realtime API da OpenAI.',
  },
  refused: {
    en: 'Realtime API refused the connection ({{reason}}).',
    pt: 'A Realtime API recusou a conexão ({{reason}}).',
  },
  wrongKey: {
    en: 'OpenAI does not accept the key ({{reason}}). Check it in the settings.',
    pt: 'A OpenAI não aceita a chave ({{reason}}). Confira-a nas configurações.',
  },
  closed: { en: 'Connection closed ({{reason}}).', pt: 'Conexão encerrada ({{reason}}).' },
  serverError: { en: 'Realtime API error', pt: 'Erro da Realtime API' },
});
