/**
 * An address with one of these is a step of signing in or out: it must reach the server as it is, and what comes back is
 * nobody's chat.
 */
export const sessionSteps = [
  'logout',
  'profile_deleted',
  'force_login',
  'session_expired',
  'login_handoff',
  'login_device_finished',
  'auth_transition',
]
