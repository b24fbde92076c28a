/*
 * Supplies the Spanish texts for setting up a connector to an OData service from an
 * administrator's computer. The user gives an address and credentials, reads the service, picks
 * data sets, tests one and saves the result as a draft, which members can use once an
 * administrator activates it. Two further paths work on an existing connector: replacing its
 * selection, and storing credentials shared by all members. The failures cover all these paths,
 * from a wrong address to a change made by someone else in the meantime.
 */
import type { connectorSetup as source } from '../en/connector-setup.ts';
import type { Translation } from '../message.ts';

/**
 * Most counts stand after a colon, so one wording fits every number: "Elegidos: 1 de 40" is as
 * correct as "Elegidos: 12 de 40". "tools" and "toolsText" share their keys, and the choice
 * matters later: with "query" the selection can be changed afterwards, with "per_data_set" it
 * cannot be changed here. "tooMany" receives its limit through {most}, whereas "too_many_tools"
 * has 128 written into the sentence. "updateText" and "sharedText" warn of effects on every
 * member, the second that logins members typed themselves are removed. "shared_login_save_failed"
 * makes clear that the test passed and only saving failed.
 */
export const connectorSetup: Translation<typeof source> = {
  title: 'Conectores en los ordenadores de los miembros',
  text: 'Para servicios a los que solo se llega desde la red de tu organización. Solo lo ven los administradores.',
  add: 'Configurar un servicio OData',
  serviceText:
    'Este ordenador lee lo que ofrece el servicio. Las credenciales se usan para eso y para una prueba, y no se guardan.',
  address: 'Dirección del servicio',
  loginKind: 'Tipo de credenciales',
  kinds: {
    windows: 'Cuenta de Windows',
    basic: 'Usuario y contraseña',
    bearer: 'Token de portador',
    api_key: 'Clave de API',
    none: 'Sin credenciales',
  },
  header: 'Cabecera que lleva la clave',
  headerFault: 'Usa «api-key» o un nombre que empiece por «x-».',
  read: 'Leer el servicio',
  dataSets: 'Conjuntos de datos',
  dataText: 'Elige los conjuntos de datos que pueden leer los agentes. No pueden cambiar nada en ellos.',
  noDataSets: 'Este servicio no tiene ningún conjunto de datos que los agentes puedan leer.',
  chooseAll: 'Elegir todos',
  chooseNone: 'No elegir ninguno',
  noneFound: 'Ningún conjunto de datos se llama así.',
  more: 'Hay más. Usa la búsqueda para encontrarlos.',
  chosen: 'Elegidos: {chosen} de {offered}',
  tooMany: 'Elige como máximo {most}.',
  skipped: 'Funciones y conjuntos de datos que no se pueden ofrecer: {count}',
  testWith: 'Probar con',
  test: 'Probar y continuar',
  tested: 'La prueba ha funcionado. Registros leídos de {name}: {rows}',
  name: 'Nombre del conector',
  nameTaken: 'Otro conector tiene este nombre.',
  description: 'Descripción',
  descriptionNote: 'Opcional. Indica a miembros y agentes para qué sirve el conector.',
  tools: {
    query: 'Consultar y exportar',
    per_data_set: 'Una por conjunto de datos',
  },
  toolsText: {
    query:
      'Los agentes pueden contar, consultar y exportar todos los conjuntos elegidos. Puedes cambiar la selección más tarde.',
    per_data_set:
      'Cada conjunto se puede permitir por separado. No hay exportaciones y la selección no se puede cambiar aquí.',
  },
  propose: 'Guardar como borrador',
  proposed:
    '{name} se ha guardado como borrador. Los miembros podrán usarlo cuando un administrador lo active en la aplicación web de Ostrel.',
  leaveTitle: '¿Salir de la configuración?',
  leaveText: 'Lo que has escrito y elegido no se conserva.',
  leave: 'Salir',
  updateTitle: 'Conjuntos de datos de {name}',
  updateText:
    'Tu selección sustituye a la actual de inmediato, para todos los miembros. Conjuntos elegidos: {count}',
  update: 'Actualizar',
  updated: '{name} se ha actualizado para todos los miembros.',
  sharedLogin: 'Credenciales compartidas',
  sharedTitle: 'Credenciales compartidas para {name}',
  sharedText:
    'Los ordenadores de todos los miembros usarán estas credenciales y se eliminarán las que hayan escrito ellos. Solo se guardan si la prueba funciona.',
  testAndSave: 'Probar y guardar',
  sharedSaved: 'Todos los miembros usan ahora las credenciales compartidas para {name}.',
  failures: {
    address_invalid: 'Escribe la dirección completa, con https:// o http://, sin credenciales, «?» ni «#».',
    address_not_allowed:
      'Esta dirección no está permitida. Los conectores no pueden acceder a este mismo ordenador y solo usan http:// en una red privada.',
    address_not_found:
      'Ningún servidor tiene ese nombre. Comprueba la dirección y tu conexión a la red de la organización.',
    certificate_untrusted:
      'Este ordenador no confía en el certificado del servicio. Consulta a quien lo gestiona.',
    definition_refused:
      'Con esto no se puede crear un conector. Comprueba el nombre y los conjuntos elegidos.',
    basic_requires_https:
      'El usuario y la contraseña solo se envían a una dirección con https://. No se ha enviado nada.',
    too_many_tools:
      'Una herramienta por conjunto sirve para 128 como máximo. Elige menos o el otro tipo de herramientas.',
    login_rejected: 'El servicio no ha aceptado estas credenciales.',
    not_odata: 'No hay ningún servicio OData en esta dirección.',
    not_permitted: 'Solo un administrador de esta organización puede hacerlo.',
    proposal_failed: 'El servicio de Ostrel no pudo hacerlo. Inténtalo de nuevo.',
    setup_expired: 'Esta configuración ha terminado. Vuelve a leer el servicio.',
    test_failed: 'El servicio no ha respondido a la prueba con registros. Prueba con otro conjunto de datos.',
    test_required: 'Prueba primero un conjunto de datos.',
    too_large: 'El servicio describe más de lo que Ostrel puede leer. Usa uno con menos conjuntos de datos.',
    unexpected_status:
      'El servicio ha dado una respuesta inesperada, como una redirección. Comprueba la dirección.',
    unreachable: 'El servicio no responde. Comprueba tu conexión a la red de la organización.',
    update_conflict: 'Alguien ha cambiado el conector entretanto. Inténtalo de nuevo.',
    update_unsupported: 'Los conjuntos de datos de este conector no se pueden cambiar aquí.',
    shared_login_conflict: 'El conector ha cambiado entretanto. Cierra esto y ábrelo de nuevo.',
    shared_login_load_failed: 'No se pudo cargar el conector. Inténtalo de nuevo.',
    shared_login_save_failed:
      'La prueba ha funcionado, pero no se pudieron guardar las credenciales. Inténtalo de nuevo.',
    shared_login_unsupported: 'Este conector no admite credenciales compartidas.',
  },
};
