/** Stands in for what signs requests in every way there is, where headers are enough. */
export class Authenticator {}
