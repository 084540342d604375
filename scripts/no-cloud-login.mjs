// Stands in the built host for packages that only logins with accounts of a cloud need.
export {}
