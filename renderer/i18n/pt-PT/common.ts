/*
 * Supplies European Portuguese wording that belongs to no single feature: button labels, day
 * names, month navigation and general faults.
 */
import type { common as source } from '../en/common.ts';
import type { Translation } from '../message.ts';

/**
 * `offline` invites a retry by promising that nothing is done twice, which holds only while
 * repeated requests have no second effect. Keys in `faults` such as `auth_expired` are identifiers
 * and stay untranslated; `unknown` gives no cause, so it suits a fault without a text of its own.
 */
export const common: Translation<typeof source> = {
  cancel: 'Cancelar',
  close: 'Fechar',
  back: 'Voltar',
  retry: 'Tentar de novo',
  save: 'Guardar',
  delete: 'Eliminar',
  copy: 'Copiar',
  copied: 'Copiado',
  loading: 'A carregar',
  today: 'Hoje',
  yesterday: 'Ontem',
  tomorrow: 'Amanhã',
  more: 'Mais ações',
  search: 'Pesquisar',
  dismiss: 'Dispensar',
  nobody: 'Ninguém',
  timeUnread: 'Escreva uma hora, como 14:30.',
  previousMonth: 'Mês anterior',
  panelWidth: 'Largura do painel',
  nextMonth: 'Mês seguinte',
  notKept: 'O que escreveu perde-se se o Ostrel reiniciar.',
  faults: {
    offline: 'O serviço do Ostrel não respondeu. Tente de novo: nada é feito duas vezes.',
    auth_expired: 'A sua sessão terminou. Inicie sessão e tente outra vez.',
    invalid_argument: 'Algo do que escreveu não é válido. Verifique e tente de novo.',
    storage_full: 'Não há espaço livre no disco. Liberte espaço e tente de novo.',
    update_required: 'Atualize o Ostrel para continuar.',
    unknown: 'Isto não funcionou. Tente de novo.',
  },
};
