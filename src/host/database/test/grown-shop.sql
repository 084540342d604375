-- A mail-order shop that began in 2006. Nobody has ever cleaned up.
CREATE DATABASE shop CHARACTER SET latin1 COLLATE latin1_swedish_ci;
USE shop;
SET sql_mode = '';

-- 2006: MyISAM, Swedish sorting, whatever numbers came to mind
CREATE TABLE country (code CHAR(2) NOT NULL PRIMARY KEY, name VARCHAR(80) NOT NULL, eu TINYINT(1) NOT NULL DEFAULT 0) ENGINE=MyISAM;
CREATE TABLE supplier (supplier_no MEDIUMINT UNSIGNED NOT NULL AUTO_INCREMENT PRIMARY KEY, name VARCHAR(60) NOT NULL, fax VARCHAR(30) DEFAULT NULL COMMENT 'still in use!', since DATE NOT NULL DEFAULT '0000-00-00') ENGINE=MyISAM;
CREATE TABLE newsletter (email VARCHAR(100) NOT NULL, list ENUM('weekly','sale') NOT NULL DEFAULT 'weekly', PRIMARY KEY (email, list)) ENGINE=MyISAM;
CREATE TABLE visitor_log (ip VARCHAR(15), url TEXT, at TIMESTAMP NOT NULL DEFAULT CURRENT_TIMESTAMP ON UPDATE CURRENT_TIMESTAMP, KEY (ip)) ENGINE=MyISAM;
CREATE TABLE guestbook (id INT NOT NULL AUTO_INCREMENT PRIMARY KEY, author VARCHAR(40), entry TEXT, FULLTEXT (entry)) ENGINE=MyISAM;
CREATE TABLE `price list` (`article no` VARCHAR(12) NOT NULL PRIMARY KEY, `net price` FLOAT(8,2), currency CHAR(3) DEFAULT 'DEM') ENGINE=MyISAM;
CREATE TABLE config (name VARCHAR(64) NOT NULL PRIMARY KEY, value BLOB) ENGINE=Aria;
CREATE TABLE counters (what VARCHAR(20) NOT NULL PRIMARY KEY, n INT(10) UNSIGNED ZEROFILL NOT NULL DEFAULT 0) ENGINE=MEMORY;
CREATE TABLE article_data (id INT NOT NULL AUTO_INCREMENT PRIMARY KEY, attribute_1 VARCHAR(4000), attribute_2 VARCHAR(4000), attribute_3 VARCHAR(4000), attribute_4 VARCHAR(4000), attribute_5 VARCHAR(4000), attribute_6 VARCHAR(4000), attribute_7 VARCHAR(4000), attribute_8 VARCHAR(4000), attribute_9 VARCHAR(4000), attribute_10 VARCHAR(4000), attribute_11 VARCHAR(4000), attribute_12 VARCHAR(4000), attribute_13 VARCHAR(4000), attribute_14 VARCHAR(4000), attribute_15 VARCHAR(4000), attribute_16 VARCHAR(4000)) ENGINE=InnoDB ROW_FORMAT=DYNAMIC;
CREATE TABLE brand (id INT(11) NOT NULL AUTO_INCREMENT PRIMARY KEY, label VARCHAR(40) NOT NULL) ENGINE=MyISAM;
CREATE TABLE old_orders_2006 (id INT, customer INT, total VARCHAR(20), KEY (id)) ENGINE=MyISAM;
CREATE TABLE old_orders_2007 LIKE old_orders_2006;

-- 2010: InnoDB comes, small keys without a sign
CREATE TABLE customers (
  id INT UNSIGNED NOT NULL AUTO_INCREMENT PRIMARY KEY, customer_number VARCHAR(12) CHARACTER SET latin1 COLLATE latin1_bin NOT NULL,
  email VARCHAR(120) DEFAULT NULL, first_name VARCHAR(60) DEFAULT NULL, last_name VARCHAR(60) NOT NULL DEFAULT '' COMMENT 'family name, it''s required; since 2011',
  country_code CHAR(2) DEFAULT 'DE', credit_limit DECIMAL(10,2) NOT NULL DEFAULT 500.00, discount TINYINT(4) NOT NULL DEFAULT 0 COMMENT 'per cent', vip TINYINT(1) DEFAULT 0,
  created_at TIMESTAMP NOT NULL DEFAULT CURRENT_TIMESTAMP, updated_at DATETIME DEFAULT NULL ON UPDATE CURRENT_TIMESTAMP,
  full_name VARCHAR(130) GENERATED ALWAYS AS (CONCAT(first_name, ' ', last_name)) VIRTUAL COMMENT 'for the label printer',
  UNIQUE KEY customer_number (customer_number), KEY email (email)) ENGINE=InnoDB;
CREATE TABLE addresses (id INT UNSIGNED NOT NULL AUTO_INCREMENT PRIMARY KEY, customer_id INT UNSIGNED NOT NULL, street VARCHAR(120), zip VARCHAR(10), city VARCHAR(80), country_code CHAR(2), CONSTRAINT addr_cust FOREIGN KEY (customer_id) REFERENCES customers (id) ON DELETE CASCADE) ENGINE=InnoDB;
CREATE TABLE categories (id SMALLINT UNSIGNED NOT NULL AUTO_INCREMENT PRIMARY KEY, parent_id SMALLINT UNSIGNED DEFAULT NULL, title VARCHAR(80) NOT NULL, sort INT NOT NULL DEFAULT 0, CONSTRAINT cat_parent FOREIGN KEY (parent_id) REFERENCES categories (id)) ENGINE=InnoDB;
CREATE TABLE products (id INT UNSIGNED NOT NULL AUTO_INCREMENT PRIMARY KEY, sku VARCHAR(20) NOT NULL, title VARCHAR(200) NOT NULL, category_id SMALLINT UNSIGNED DEFAULT NULL, supplier_no MEDIUMINT UNSIGNED DEFAULT NULL, price DECIMAL(10,2) NOT NULL DEFAULT 0.00, weight FLOAT DEFAULT NULL, active TINYINT(1) NOT NULL DEFAULT 1, description MEDIUMTEXT, KEY sku (sku), CONSTRAINT prod_cat FOREIGN KEY (category_id) REFERENCES categories (id)) ENGINE=InnoDB;
CREATE TABLE orders (id INT UNSIGNED NOT NULL AUTO_INCREMENT PRIMARY KEY, customer_id INT UNSIGNED NOT NULL, billing_address_id INT UNSIGNED DEFAULT NULL, shipping_address_id INT UNSIGNED DEFAULT NULL, status ENUM('new','paid','shipped','returned') NOT NULL DEFAULT 'new', total DECIMAL(12,2) NOT NULL DEFAULT 0.00, placed_at DATETIME NOT NULL, KEY placed (placed_at),
  CONSTRAINT ord_cust FOREIGN KEY (customer_id) REFERENCES customers (id), CONSTRAINT ord_bill FOREIGN KEY (billing_address_id) REFERENCES addresses (id), CONSTRAINT ord_ship FOREIGN KEY (shipping_address_id) REFERENCES addresses (id)) ENGINE=InnoDB;
CREATE TABLE order_items (order_id INT UNSIGNED NOT NULL, line SMALLINT NOT NULL, product_id INT UNSIGNED NOT NULL, quantity INT NOT NULL DEFAULT 1, price DECIMAL(10,2) NOT NULL, PRIMARY KEY (order_id, line), CONSTRAINT item_ord FOREIGN KEY (order_id) REFERENCES orders (id), CONSTRAINT item_prod FOREIGN KEY (product_id) REFERENCES products (id)) ENGINE=InnoDB;
CREATE TABLE invoices (number VARCHAR(16) CHARACTER SET ascii COLLATE ascii_bin NOT NULL PRIMARY KEY, order_id INT UNSIGNED NOT NULL, amount DECIMAL(12,2) NOT NULL, paid_on DATE DEFAULT NULL, CONSTRAINT inv_ord FOREIGN KEY (order_id) REFERENCES orders (id)) ENGINE=InnoDB;
CREATE TABLE returns (id INT UNSIGNED NOT NULL AUTO_INCREMENT PRIMARY KEY, order_id INT UNSIGNED NOT NULL, reason VARCHAR(255), received DATE, KEY (order_id)) ENGINE=InnoDB;
CREATE TABLE product_images (id INT NOT NULL AUTO_INCREMENT PRIMARY KEY, product_id INT UNSIGNED NOT NULL, file VARCHAR(200), `primary` BIT(1) DEFAULT b'0', CONSTRAINT img_prod FOREIGN KEY (product_id) REFERENCES products (id)) ENGINE=InnoDB;
CREATE TABLE tags (id INT UNSIGNED NOT NULL AUTO_INCREMENT PRIMARY KEY, name VARCHAR(40) NOT NULL UNIQUE) ENGINE=InnoDB;
CREATE TABLE products_tags (product_id INT UNSIGNED NOT NULL, tag_id INT UNSIGNED NOT NULL, PRIMARY KEY (product_id, tag_id), CONSTRAINT pt_p FOREIGN KEY (product_id) REFERENCES products (id), CONSTRAINT pt_t FOREIGN KEY (tag_id) REFERENCES tags (id)) ENGINE=InnoDB;
CREATE TABLE gift_cards (serial VARCHAR(24) NOT NULL, customer_id INT UNSIGNED, balance DECIMAL(8,2) NOT NULL DEFAULT 0.00, KEY (serial), CONSTRAINT gc_c FOREIGN KEY (customer_id) REFERENCES customers (id)) ENGINE=InnoDB;
CREATE TABLE holidays (day DATE NOT NULL PRIMARY KEY, name VARCHAR(60)) ENGINE=InnoDB;
CREATE TABLE FAQ (id INT NOT NULL AUTO_INCREMENT PRIMARY KEY, question VARCHAR(255) NOT NULL, answer TEXT) ENGINE=InnoDB;

-- 2014: another team, another taste; utf8 at last
CREATE TABLE UserAccounts (userId INT NOT NULL AUTO_INCREMENT PRIMARY KEY, userName VARCHAR(40) NOT NULL UNIQUE, passwordHash CHAR(60), customerId INT UNSIGNED DEFAULT NULL, lastLogin DATETIME, isLocked TINYINT(1) NOT NULL DEFAULT 0, CONSTRAINT ua_c FOREIGN KEY (customerId) REFERENCES customers (id)) ENGINE=InnoDB DEFAULT CHARSET=utf8;
CREATE TABLE UserRoles (roleId INT NOT NULL AUTO_INCREMENT PRIMARY KEY, roleName VARCHAR(30) NOT NULL) ENGINE=InnoDB DEFAULT CHARSET=utf8;
CREATE TABLE UserAccountRoles (userId INT NOT NULL, roleId INT NOT NULL, PRIMARY KEY (userId, roleId), CONSTRAINT uar_u FOREIGN KEY (userId) REFERENCES UserAccounts (userId), CONSTRAINT uar_r FOREIGN KEY (roleId) REFERENCES UserRoles (roleId)) ENGINE=InnoDB DEFAULT CHARSET=utf8;
CREATE TABLE warehouses (code VARCHAR(8) NOT NULL PRIMARY KEY, name VARCHAR(60) NOT NULL, city VARCHAR(60)) ENGINE=InnoDB DEFAULT CHARSET=utf8 COLLATE=utf8_bin;
CREATE TABLE stock (warehouse_code VARCHAR(8) NOT NULL, product_id INT UNSIGNED NOT NULL, quantity INT NOT NULL DEFAULT 0, PRIMARY KEY (warehouse_code, product_id), CONSTRAINT st_w FOREIGN KEY (warehouse_code) REFERENCES warehouses (code), CONSTRAINT st_p FOREIGN KEY (product_id) REFERENCES products (id)) ENGINE=InnoDB DEFAULT CHARSET=utf8 COLLATE=utf8_bin;
CREATE TABLE carriers (id TINYINT UNSIGNED NOT NULL AUTO_INCREMENT PRIMARY KEY, name VARCHAR(40) NOT NULL, tracking_url VARCHAR(300)) ENGINE=InnoDB DEFAULT CHARSET=utf8;
CREATE TABLE shipments (id BIGINT NOT NULL AUTO_INCREMENT PRIMARY KEY, order_id INT UNSIGNED NOT NULL, carrier_id TINYINT UNSIGNED, tracking VARCHAR(60), shipped_at DATETIME, CONSTRAINT sh_o FOREIGN KEY (order_id) REFERENCES orders (id), CONSTRAINT sh_c FOREIGN KEY (carrier_id) REFERENCES carriers (id)) ENGINE=InnoDB DEFAULT CHARSET=utf8;
CREATE TABLE payments (id BIGINT UNSIGNED NOT NULL AUTO_INCREMENT PRIMARY KEY, invoice_number VARCHAR(16) CHARACTER SET ascii COLLATE ascii_bin NOT NULL, method SET('card','transfer','voucher') NOT NULL, amount DECIMAL(12,2) NOT NULL, CONSTRAINT pay_inv FOREIGN KEY (invoice_number) REFERENCES invoices (number)) ENGINE=InnoDB DEFAULT CHARSET=utf8;
CREATE TABLE vouchers (code VARCHAR(20) NOT NULL PRIMARY KEY, value DECIMAL(8,2) NOT NULL, customer_id INT UNSIGNED, valid_until DATE, CONSTRAINT vo_c FOREIGN KEY (customer_id) REFERENCES customers (id)) ENGINE=InnoDB DEFAULT CHARSET=utf8;
CREATE TABLE reviews (id INT NOT NULL AUTO_INCREMENT PRIMARY KEY, product_id INT UNSIGNED NOT NULL, customer_id INT UNSIGNED, stars TINYINT(4) NOT NULL, text TEXT, CONSTRAINT re_p FOREIGN KEY (product_id) REFERENCES products (id), CONSTRAINT re_c FOREIGN KEY (customer_id) REFERENCES customers (id)) ENGINE=InnoDB DEFAULT CHARSET=utf8;
CREATE TABLE wishlists (id INT NOT NULL AUTO_INCREMENT PRIMARY KEY, customer_id INT UNSIGNED NOT NULL, name VARCHAR(60), CONSTRAINT wl_c FOREIGN KEY (customer_id) REFERENCES customers (id)) ENGINE=InnoDB DEFAULT CHARSET=utf8;
CREATE TABLE wishlist_products (wishlist_id INT NOT NULL, product_id INT UNSIGNED NOT NULL, PRIMARY KEY (wishlist_id, product_id), CONSTRAINT wp_w FOREIGN KEY (wishlist_id) REFERENCES wishlists (id), CONSTRAINT wp_p FOREIGN KEY (product_id) REFERENCES products (id)) ENGINE=InnoDB DEFAULT CHARSET=utf8;
CREATE TABLE tmp_import (c1 VARCHAR(500), c2 VARCHAR(500), c3 VARCHAR(500)) ENGINE=InnoDB DEFAULT CHARSET=utf8;
CREATE TABLE orders_bak AS SELECT * FROM orders;
CREATE TABLE customers_copy LIKE customers;

-- 2019: long keys, emoji, JSON
CREATE TABLE employees (id BIGINT NOT NULL AUTO_INCREMENT PRIMARY KEY, staff_no INT NOT NULL, name VARCHAR(120) NOT NULL, manager_id BIGINT DEFAULT NULL, account_id INT DEFAULT NULL, KEY staff (staff_no), CONSTRAINT em_m FOREIGN KEY (manager_id) REFERENCES employees (id), CONSTRAINT em_a FOREIGN KEY (account_id) REFERENCES UserAccounts (userId)) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4;
CREATE TABLE departments (id BIGINT NOT NULL AUTO_INCREMENT PRIMARY KEY, name VARCHAR(80) NOT NULL, head_id BIGINT, CONSTRAINT de_h FOREIGN KEY (head_id) REFERENCES employees (id)) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4;
ALTER TABLE employees ADD department_id BIGINT, ADD CONSTRAINT em_d FOREIGN KEY (department_id) REFERENCES departments (id);
CREATE TABLE tickets (id BIGINT NOT NULL AUTO_INCREMENT PRIMARY KEY, customer_id INT UNSIGNED, assignee_id BIGINT, subject VARCHAR(200) NOT NULL, state VARCHAR(20) NOT NULL DEFAULT 'open', details JSON, CONSTRAINT ti_c FOREIGN KEY (customer_id) REFERENCES customers (id), CONSTRAINT ti_e FOREIGN KEY (assignee_id) REFERENCES employees (id)) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4;
CREATE TABLE ticket_messages (id BIGINT NOT NULL AUTO_INCREMENT PRIMARY KEY, ticket_id BIGINT NOT NULL, body TEXT NOT NULL, sent_at DATETIME(3) NOT NULL DEFAULT CURRENT_TIMESTAMP(3), CONSTRAINT tm_t FOREIGN KEY (ticket_id) REFERENCES tickets (id) ON DELETE CASCADE) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4;
CREATE TABLE campaigns (id BIGINT NOT NULL AUTO_INCREMENT PRIMARY KEY, name VARCHAR(100) NOT NULL, starts DATE, ends DATE, settings JSON) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4;
CREATE TABLE campaign_products (campaign_id BIGINT NOT NULL, product_id INT UNSIGNED NOT NULL, rebate DECIMAL(4,2), PRIMARY KEY (campaign_id, product_id), CONSTRAINT cp_c FOREIGN KEY (campaign_id) REFERENCES campaigns (id), CONSTRAINT cp_p FOREIGN KEY (product_id) REFERENCES products (id)) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4;
CREATE TABLE events (id BIGINT NOT NULL AUTO_INCREMENT, day DATE NOT NULL, kind VARCHAR(30), payload JSON, PRIMARY KEY (id, day)) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 PARTITION BY RANGE COLUMNS (day) (PARTITION p2019 VALUES LESS THAN ('2020-01-01'), PARTITION rest VALUES LESS THAN (MAXVALUE));
CREATE TABLE sessions (token CHAR(64) CHARACTER SET ascii NOT NULL PRIMARY KEY, account_id INT NOT NULL, expires DATETIME NOT NULL, CONSTRAINT se_a FOREIGN KEY (account_id) REFERENCES UserAccounts (userId) ON DELETE CASCADE) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4;
CREATE TABLE metrics (id INT NOT NULL AUTO_INCREMENT PRIMARY KEY, day DATE, value DOUBLE) ENGINE=InnoDB PARTITION BY HASH (id) PARTITIONS 4;

-- 2023: services with random keys
CREATE TABLE subscriptions (id CHAR(36) CHARACTER SET ascii NOT NULL PRIMARY KEY, customer_id INT UNSIGNED NOT NULL, plan VARCHAR(30) NOT NULL, renews_on DATE, CONSTRAINT su_c FOREIGN KEY (customer_id) REFERENCES customers (id)) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;
CREATE TABLE devices (id UUID NOT NULL PRIMARY KEY, account_id INT, push_token VARCHAR(255), CONSTRAINT dv_a FOREIGN KEY (account_id) REFERENCES UserAccounts (userId)) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;
CREATE TABLE webhooks (id BINARY(16) NOT NULL PRIMARY KEY, url VARCHAR(2000) NOT NULL, secret VARCHAR(100), active TINYINT(1) NOT NULL DEFAULT 1) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;
CREATE TABLE stores (id VARCHAR(24) NOT NULL PRIMARY KEY, name VARCHAR(120) NOT NULL, opening_hours JSON, manager_id BIGINT, CONSTRAINT sr_e FOREIGN KEY (manager_id) REFERENCES employees (id)) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;
CREATE TABLE store_visits (id BIGINT NOT NULL AUTO_INCREMENT PRIMARY KEY, store_id VARCHAR(24) NOT NULL, visited_on DATE, visitors INT, CONSTRAINT sv_s FOREIGN KEY (store_id) REFERENCES stores (id)) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;
CREATE TABLE consents (customer_id INT UNSIGNED NOT NULL, purpose VARCHAR(40) NOT NULL, given_at DATETIME NOT NULL, PRIMARY KEY (customer_id, purpose), CONSTRAINT co_c FOREIGN KEY (customer_id) REFERENCES customers (id)) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_unicode_ci;
CREATE TABLE exchange_rates (currency CHAR(3) NOT NULL, day DATE NOT NULL, rate DECIMAL(12,6) NOT NULL, PRIMARY KEY (currency, day)) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 WITH SYSTEM VERSIONING;
CREATE TABLE feature_flags (name VARCHAR(60) NOT NULL PRIMARY KEY, enabled TINYINT(1) NOT NULL DEFAULT 0, note VARCHAR(200)) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4;
CREATE TABLE audit_entries (id BIGINT NOT NULL AUTO_INCREMENT PRIMARY KEY, account_id INT, action VARCHAR(60) NOT NULL, happened_at TIMESTAMP NOT NULL DEFAULT CURRENT_TIMESTAMP, CONSTRAINT au_a FOREIGN KEY (account_id) REFERENCES UserAccounts (userId)) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4;
CREATE TABLE schema_migrations (version VARCHAR(40) NOT NULL PRIMARY KEY) ENGINE=InnoDB;
CREATE VIEW open_orders AS SELECT * FROM orders WHERE status = 'new';

INSERT INTO country VALUES ('DE', 'Deutschland', 1), ('CH', 'Schweiz', 0);
INSERT INTO supplier (name) VALUES ('Müller & Söhne'), ('ACME');
INSERT INTO newsletter VALUES ('a@example.com', 'weekly'), ('a@example.com', 'sale');
INSERT INTO visitor_log (ip, url) VALUES ('10.0.0.1', '/'), ('10.0.0.1', '/');
INSERT INTO old_orders_2006 VALUES (1, 1, '12,50'), (1, 2, 'n/a'), (NULL, NULL, '');
INSERT INTO customers (customer_number, first_name, last_name) VALUES ('K-1', 'Änne', 'Groß'), ('k-1', 'Jo', ''), ('K-3', NULL, 'Doe');
INSERT INTO addresses (customer_id, city) VALUES (1, 'Köln'), (2, 'Bern');
INSERT INTO categories (parent_id, title) VALUES (NULL, 'Garden'), (1, 'Hoses');
INSERT INTO products (sku, title, category_id, supplier_no) VALUES ('A-1', 'Hose', 2, 1), ('A-1', 'Hose (old)', 2, 99);
INSERT INTO orders (customer_id, billing_address_id, total, placed_at) VALUES (1, 1, 12.5, '2010-02-03'), (2, 2, 0, '0000-00-00');
INSERT INTO order_items VALUES (1, 1, 1, 2, 6.25);
INSERT INTO invoices VALUES ('R-2010-1', 1, 12.5, NULL);
INSERT INTO returns (order_id, reason) VALUES (1, 'too long'), (4711, 'order is gone');
INSERT INTO tags (name) VALUES ('new');
INSERT INTO products_tags VALUES (1, 1);
INSERT INTO UserAccounts (userName, customerId) VALUES ('anne', 1), ('root', NULL);
INSERT INTO warehouses VALUES ('K1', 'Main', 'Köln'), ('k1', 'Shed', 'Köln');
INSERT INTO stock VALUES ('K1', 1, 5), ('k1', 1, 0);
INSERT INTO employees (staff_no, name) VALUES (7, 'Kim'), (7, 'Kim''s successor');
INSERT INTO tickets (customer_id, assignee_id, subject, details) VALUES (1, 1, 'Hose leaks 💧', '{"photo": null}');
INSERT INTO events (day, kind) VALUES ('2019-05-01', 'start'), ('2024-05-01', 'end');
INSERT INTO subscriptions VALUES (UUID(), 1, 'gold', NULL);
INSERT INTO stores VALUES ('cologne', 'Köln', '{}', 1);
INSERT INTO exchange_rates VALUES ('CHF', '2024-01-02', 0.93);
INSERT INTO gift_cards (serial, customer_id) VALUES ('G1', 1), ('G1', NULL);
INSERT INTO article_data (attribute_1) VALUES ('blue');
