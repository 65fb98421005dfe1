import { sentences } from '../common/sentences.ts';

export const say = sentences({
  disabled: {
    en: 'Voice input is switched off in the settings.',
    pt: 'A entrada de voz está desativada nas configurações.',
  },
  noBackend: {
    en: 'No voice service is set up. The README says how to set one up.',
    pt: 'Nenhum serviço de voz está configurado. O README explica como configurar.',
  },
  backendSilent: {
    en: 'The voice backend did not answer in 60s — try again.',
    pt: 'O backend de voz não respondeu em 60s — tente de novo.',
  },
  backendUnreachable: {
    en: 'Could not reach the voice backend: {{reason}}',
    pt: 'Não foi possível falar com o backend de voz: {{reason}}',
  },
  backendRefused: { en: 'The voice backend answered {{status}}.', pt: 'Backend de voz respondeu {{status}}.' },
  backendKey: {
    en: 'The voice service does not accept the access key. Start the app with the right one in EVU_ACCESS_KEY.',
    pt: 'O serviço de voz não aceita a chave de acesso. Inicie o app com a chave certa em EVU_ACCESS_KEY.',
  },
  speechDisabled: {
    en: "The maestro's voice is switched off in the settings.",
    pt: 'A voz do maestro está desativada nas configurações.',
  },
  tooLong: {
    en: 'A text of {{length}} characters is above the limit of {{limit}} for speech.',
    pt: 'Texto de {{length}} caracteres acima do limite de {{limit}} para síntese.',
  },
  noKey: {
    en: 'No OpenAI key: enter one in the settings or set OPENAI_API_KEY.',
    pt: 'Nenhuma chave da OpenAI: preencha nas configurações ou defina OPENAI_API_KEY.',
  },
  openAiSilent: {
    en: 'OpenAI did not answer in 30s — try again.',
    pt: 'A OpenAI não respondeu em 30s — tente de novo.',
  },
  openAiUnreachable: {
    en: 'Could not reach OpenAI: {{reason}}',
    pt: 'Não foi possível falar com a OpenAI: {{reason}}',
  },
  openAiRefused: { en: 'OpenAI answered {{status}}', pt: 'OpenAI respondeu {{status}}' },
});
